// What a program's agent has and does, as a client finds it out.
import type { RunningProgram } from "./program.ts";
import type { Answer } from "./server.ts";

/** For the `env` of a program: left to itself, an engine edits and runs commands without a question. */
export const ASKS_FIRST = {
  OPENCODE_CONFIG_CONTENT: JSON.stringify({ permission: { edit: "ask", bash: "ask" } }),
};

/** What the agent gets from a tool, or the tool's error, in a conversation of its own. */
export async function useTool(program: RunningProgram, tool: string, input: object): Promise<string> {
  const parts = await partsOfTurn(program, `/tool ${tool} ${JSON.stringify(input)}`);
  const { state } = parts.find(({ type }) => type === "tool");
  return state.output ?? state.error;
}

/** The engine's own lists of tools leave out those of MCP servers: only the model knows them all. */
export async function offeredTools(program: RunningProgram): Promise<string[]> {
  const parts = await partsOfTurn(program, "/tools");
  return parts.findLast(({ type }) => type === "text").text.split("\n");
}

export async function connectedServers({ call, ids }: RunningProgram, id = ids[0]): Promise<string[]> {
  const { body } = await call("GET", `/workspace/${id}/opencode/mcp`);
  return Object.keys(body).filter((name) => body[name]?.status === "connected");
}

async function partsOfTurn({ call, ids }: RunningProgram, text: string): Promise<Answer["body"][]> {
  const sessions = `/workspace/${ids[0]}/opencode/session`;
  const { id } = (await call("POST", sessions, { body: { title: "A test" } })).body;
  await call("POST", `${sessions}/${id}/message`, { body: { parts: [{ type: "text", text }] } });
  const [, ...answers]: Answer["body"][] = (await call("GET", `${sessions}/${id}/message`)).body;
  return answers.flatMap(({ parts }) => parts);
}
