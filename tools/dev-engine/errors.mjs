// The engine's errors: `{name, data}`, the same in an answer, on a message and in `session.error`.
import { HttpError } from "../http.mjs";

const NAMES = { 400: "BadRequest", 404: "NotFoundError" };

export const ABORTED = { name: "MessageAbortedError", data: { message: "Aborted" } };

/** An error with the given body. */
export class EngineError extends HttpError {
  constructor(status, body) {
    super(status, body.data?.message ?? body.message ?? body.name);
    this.body = body;
  }
}

export const bodyOf = ({ body, status, message }) =>
  body ?? { name: NAMES[status] ?? "UnknownError", data: { message } };

/** The answer to an unexpected error. Its reason appears in `session.error` at most, never in the answer. */
export const unexpected = () => new HttpError(500, "Unexpected server error. Check server logs for details.");

export const notFound = (_tag, message) => new EngineError(404, { _tag, message });
