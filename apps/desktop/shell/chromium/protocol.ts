// The DevTools protocol as the layer speaks it.
import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";

export type FrameFacts = Protocol.Page.Frame;
export type TargetInfo = Protocol.Target.TargetInfo;
export type WindowBounds = Protocol.Browser.Bounds;
export type RemoteValue = Protocol.Runtime.RemoteObject;

type Mapped = ProtocolMapping.Commands;

/** The parameters and the result of each command. */
export type Commands = {
  [Name in keyof Mapped]: [
    Mapped[Name]["paramsType"] extends [(infer Params)?] ? NonNullable<Params> : Record<never, never>,
    Mapped[Name]["returnType"],
  ];
};

type MappedEvents = {
  [Name in keyof ProtocolMapping.Events]: ProtocolMapping.Events[Name] extends [infer Facts]
    ? Facts
    : Record<never, never>;
};

export interface ProtocolEvents extends Omit<MappedEvents, "Page.screencastFrame"> {
  /** The picture, which is taken out of the message before the rest is parsed. */
  "Page.screencastFrame": Omit<Protocol.Page.ScreencastFrameEvent, "data"> & { data: Buffer };
}

export type ProtocolMessage =
  | { id: number; result?: unknown; error?: { message: string } }
  | {
      [Name in keyof ProtocolEvents]: {
        id?: undefined;
        sessionId?: string;
        method: Name;
        params: ProtocolEvents[Name];
      };
    }[keyof ProtocolEvents];
