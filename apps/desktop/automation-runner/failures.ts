// Words for the failures of a run, in the log and in the reports to the control plane.
import { ensurePlainObject, isRecord, isText } from "@tidewell/base/values.ts";

export interface RunFailure {
  code: "model_access_lost" | "execution_failed";
  message: string;
}

/** Returns the text of any failure, including the engine's error records. */
export function serializedError(value: unknown): string {
  if (value instanceof Error) return value.message;
  if (isText(value)) return value;
  if (isRecord(value)) {
    if (isText(value.message)) return value.message;
    if (isRecord(value.data) && isText(value.data.message)) return value.data.message;
  }
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const MODEL_MISSING = /ProviderModelNotFoundError|model\s+not\s+found\s*:/i;
const MODEL_NAME = /model\s+not\s+found\s*:\s*([^.,}\]"\n]+)/i;

export function classifyAutomationExecutionError(error: unknown): RunFailure {
  const message = serializedError(error);
  if (isKnownModelLoss(error)) return { code: "model_access_lost", message };
  if (MODEL_MISSING.test(message)) return modelLoss(MODEL_NAME.exec(message)?.[1]?.trim());
  return { code: "execution_failed", message: message || "Desktop Automation execution failed" };
}

export function modelLoss(name: string | undefined): RunFailure {
  const model = name ? `model ${name}` : "model";
  return {
    code: "model_access_lost",
    message: `The selected ${model} is no longer available. Choose a supported model to resume this Automation.`,
  };
}

/** Tells whether a model's provider has refused the key, by the engine's record of the provider's answer. */
export function isRefusedKey(error: unknown): boolean {
  const { name, data } = ensurePlainObject(error);
  const { statusCode } = ensurePlainObject(data);
  return name === "ProviderAuthError" || statusCode === 401 || statusCode === 403;
}

function isKnownModelLoss(error: unknown): boolean {
  return typeof error === "object" && error !== null && "code" in error && error.code === "model_access_lost";
}
