// Runs scripts in pages and workers, and gives back what they answer as plain data.
import type { Session } from "./chromium.ts";
import type { Commands, RemoteValue } from "./protocol.ts";

/** Runs a script. Without a context, it runs in the document on screen, even if that has changed meanwhile. */
export async function evaluate(
  session: Session,
  expression: string,
  options: { uniqueContextId?: string; userGesture?: boolean } = {},
): Promise<unknown> {
  const facts = { expression, awaitPromise: true, returnByValue: true, ...options };
  return plainValue(await session.send("Runtime.evaluate", facts));
}

/**
 * Calls the handler that a context has set with `shell.on` for `name`. `element` is a node of the context's document.
 */
export async function tellContext(
  { session, uniqueContextId, executionContextId }: ContextPlace,
  name: string,
  value: unknown,
  { element: backendNodeId, userGesture }: { element?: number; userGesture?: boolean },
): Promise<unknown> {
  const element =
    backendNodeId === undefined
      ? { value: undefined }
      : { objectId: await resolveNode(session, backendNodeId, executionContextId) };
  return plainValue(
    await session.send("Runtime.callFunctionOn", {
      functionDeclaration: "function (name, value, element) { return shell.receive(name, value, element); }",
      uniqueContextId,
      arguments: [{ value: name }, { value }, element],
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    }),
  );
}

/** Calls a handler as `tellContext` does, but one that returns elements. Returns the browser's number of each. */
export async function findInContext(
  { session, uniqueContextId }: ContextPlace,
  name: string,
): Promise<number[]> {
  const { result } = await session.send("Runtime.callFunctionOn", {
    functionDeclaration: "function (name) { return shell.receive(name); }",
    uniqueContextId,
    arguments: [{ value: name }],
    serializationOptions: { serialization: "deep", additionalParameters: { maxNodeDepth: 0 } },
  });
  const { objectId = "", deepSerializedValue } = result;
  // The page would keep the elements for as long as the list.
  void session.send("Runtime.releaseObject", { objectId });
  const nodes = deepSerializedValue?.value;
  return Array.isArray(nodes) ? nodes.map((node) => Number(node.value.backendNodeId)) : [];
}

/** A script context by both of its names, as some commands take only one of them. */
export interface ContextPlace {
  session: Session;
  uniqueContextId: string;
  executionContextId: number;
}

async function resolveNode(
  session: Session,
  backendNodeId: number,
  executionContextId: number,
): Promise<string | undefined> {
  const { object } = await session.send("DOM.resolveNode", { backendNodeId, executionContextId });
  return object.objectId;
}

function plainValue({ result, exceptionDetails }: Commands["Runtime.evaluate"][1]): unknown {
  if (!exceptionDetails) return result.value;
  throw new Error(messageOf(exceptionDetails.exception) ?? exceptionDetails.text);
}

/** An exception's description is its stack; a thrown text has only its value. */
function messageOf(exception: RemoteValue | undefined): string | undefined {
  if (typeof exception?.value === "string") return exception.value;
  return exception?.description?.split(/\n\s+at /)[0]?.replace(/^Error: /, "");
}
