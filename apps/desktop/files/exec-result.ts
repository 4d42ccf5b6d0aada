// The answers of file commands that explain a refusal.
import type { ExecResult } from "@tidewell/types";

export function done(stdout: string): ExecResult {
  return { ok: true, status: 0, stdout, stderr: "" };
}

export function refused(stderr: string): ExecResult {
  return { ok: false, status: 1, stdout: "", stderr };
}
