// Computer Use, as the page sees it.

/** What a helper shows or asks. Each helper adds its own fields. */
export interface ComputerUseState {
  id: string;
  connectionId: string;
  helperPid: number | undefined;
  [field: string]: unknown;
}

export interface ComputerUseControl {
  connectionId: string;
  id: string;
  action: "approve" | "deny" | "resume" | "stop" | "hide" | "show";
  windowId?: unknown;
}

export interface ComputerUsePermissions {
  ok: boolean;
  accessibility: boolean;
  screenRecording: boolean;
  supported?: boolean;
  protocolVersion?: unknown;
  error?: string;
}
