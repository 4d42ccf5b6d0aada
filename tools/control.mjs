// Lets tests make a development program hang or fail. A rule holds the next calls to a path, or answers them in the
// program's place.
import { HttpError, matchPath, Reply, send, toParts } from "./http.mjs";

/** What can be said about each kind of rule, and about the rules to remove. */
export const RULE_SHAPES = {
  hold: { method: "string?", path: "string", rpc: "string?", times: "number?", ms: "number?" },
  fail: {
    method: "string?",
    path: "string",
    rpc: "string?",
    times: "number?",
    status: "number?",
    headers: "object?",
    reset: "boolean?",
    stallAfter: "number?",
  },
  release: { path: "string?" },
};

export class Rules {
  #rules = [];
  #held = new Set();

  /** Adds a rule. `kind` is "hold" or "fail". */
  add(kind, { path, times = 1, ...rest }) {
    const { status = 200 } = rest;
    if (!Number.isInteger(status) || status < 200 || status > 599) throw new HttpError(400, "Invalid status");
    this.#rules.push({ ...rest, kind, parts: toParts(path), left: times || Number.POSITIVE_INFINITY });
  }

  /** Removes the rules for a path, or all rules. Held calls continue. */
  release({ path = "" }) {
    const isMeant = ({ parts }) => !path || parts.join("/") === toParts(path).join("/");
    this.#rules = this.#rules.filter((rule) => !isMeant(rule));
    for (const { rule, segments, free } of this.#held)
      if (isMeant(rule) || matchPath(toParts(path), segments)) free();
  }

  /** Applies the present rules. Returns true if the call was answered. */
  async intercept(call) {
    const hold = this.#take("hold", call);
    if (hold) await this.#wait(hold, call);
    if (call.res.destroyed) return true;
    const fault = this.#take("fail", call);
    if (!fault) return false;
    if (fault.reset) {
      call.res.destroy();
      return true;
    }
    if (fault.stallAfter !== undefined) stallAfter(call.res, fault.stallAfter);
    // The program's own answer will stall, so let the call pass.
    if (fault.stallAfter !== undefined && fault.status === undefined) return false;
    send(call.res, toReply(fault, call.body?.id));
    return true;
  }

  #take(kind, { method, segments, body }) {
    const rule = this.#rules.find(
      (one) =>
        one.kind === kind &&
        (one.method ?? method) === method &&
        (one.rpc === undefined || one.rpc === body?.method) &&
        matchPath(one.parts, segments),
    );
    if (rule && --rule.left === 0) this.#rules.splice(this.#rules.indexOf(rule), 1);
    return rule;
  }

  async #wait(rule, { segments, res }) {
    let held;
    await new Promise((free) => {
      held = { rule, segments, free };
      this.#held.add(held);
      res.once("close", free);
      if (rule.ms !== undefined) setTimeout(free, rule.ms).unref();
    });
    this.#held.delete(held);
  }
}

/** Makes the reply. A text body is sent unchanged. "$id" in a body is replaced by the id of the JSON-RPC request. */
function toReply({ status = 503, headers = {}, body = { message: "Failed on request" } }, id = null) {
  const names = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]);
  const type = { "content-type": typeof body === "string" ? "text/plain" : "application/json" };
  const text = (typeof body === "string" ? body : JSON.stringify(body)).replaceAll('"$id"', () =>
    JSON.stringify(id),
  );
  return new Reply(status, status === 204 ? undefined : text, { ...type, ...Object.fromEntries(names) });
}

/** Sends this many bytes of the answer's body, then leaves the answer open. */
function stallAfter(res, left) {
  const write = res.write.bind(res);
  res.write = (chunk, /** @type {any} */ encoding) => {
    const bytes = Buffer.from(chunk, typeof encoding === "function" ? undefined : encoding).subarray(0, left);
    left -= bytes.length;
    if (bytes.length > 0) write(bytes);
    else res.flushHeaders();
    return true;
  };
  res.end = (chunk, encoding) => {
    if (chunk && typeof chunk !== "function") res.write(chunk, encoding);
    else res.flushHeaders();
    return res;
  };
}
