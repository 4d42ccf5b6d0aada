// Finds out through a client what a program's agent can do.
import type { RunningProgram } from "./program.ts";
import type { Answer } from "./server.ts";

/** Variables for the `env` of a program. By default, an engine edits files and runs commands without a question. */
export const ASKS_FIRST = {
  OPENCODE_CONFIG_CONTENT: JSON.stringify({ permission: { edit: "ask", bash: "ask" } }),
};

/** Has the agent use a tool in a new conversation. Returns the tool's output or error. */
export async function useTool(program: RunningProgram, tool: string, input: object): Promise<string> {
  const parts = await partsOfTurn(program, `/tool ${tool} ${JSON.stringify(input)}`);
  const { state } = parts.find(({ type }) => type === "tool");
  return state.output ?? state.error;
}

/** Returns the names of all tools. Asks the model, as the engine's own lists lack those of MCP servers. */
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
