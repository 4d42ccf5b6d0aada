// What tests written in TypeScript see of the scripted model.

export const PROVIDER: string;
export const MODEL: string;

/** What an engine has sent to the model. */
export interface ModelRequest {
  authorization: string | undefined;
  // biome-ignore lint/suspicious/noExplicitAny: whatever was sent
  body: any;
}

export interface ScriptedModel {
  /** The `baseURL` of a provider. */
  url: string;
  /** Its entry among the providers of an engine's configuration. */
  provider: Record<string, unknown>;
  close(): void;
}

export function startScriptedModel(options?: {
  /** Stands before each answer to a plain message. */
  introduction?: string;
  onRequest?(request: ModelRequest): void;
}): Promise<ScriptedModel>;
