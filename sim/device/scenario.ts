/** What a device holds and how it answers, as plain data. */
export type Scenario = {
  name: string;
  device?: {
    contractVersion?: number;
    storesWhileRunning?: boolean;
    plainText?: boolean;
    strictHistory?: boolean;
    notReady?: number;
    noAcks?: boolean;
    features?: string[];
  };
  agents?: { id: string; name: string; isMain?: boolean }[];
  sessions?: {
    agent: string;
    id?: string;
    title?: string;
    /** Stored by playing them at once. */
    turns?: { user: string; steps: Step[] }[];
    /** That many generated short turns come first. */
    filler?: number;
  }[];
  /** The first unused one whose `when` occurs in the text answers. */
  turns: { when?: string; steps: Step[]; repeat?: boolean }[];
};

export type Drop = {
  how: "cut" | "close" | "half-open";
  socket?: "chat" | "events" | "all";
  /** The close code of "close". */
  code?: number;
  /** How many further connections are refused. */
  refuse?: number;
};

type Stop = { hold?: string; holdAfter?: number };

export type Step =
  | ({ think: string; chunk?: number; every?: number } & Stop)
  | ({ say: string; chunk?: number; every?: number; omit?: boolean } & Stop)
  | {
      tool: string;
      args?: object;
      takes?: number;
      result?: string;
      status?: "success" | "error";
      source?: object;
      label?: string;
    }
  | { todo: [string, "pending" | "in_progress" | "completed"][] }
  | { delegate: { goal: string; takes?: number; status?: string; preview?: string }[] }
  /** The branch is chosen by the answer in lower case, or "else". */
  | { approve: string; on: Record<string, Step[]> }
  | { ask: string; on: Record<string, Step[]> }
  | { card: object }
  | { compact: "succeeded" | "failed"; takes?: number }
  | { reset: true }
  | { drop: Drop["how"]; socket?: Drop["socket"]; code?: number; refuse?: number }
  | { hold: string }
  | { wait: number }
  | { fail: { code: string; message?: string; recoverable?: boolean; reason?: string } }
  | { end: "stop" | "length" | "interrupt" | "error" }
  /** Any raw frame: malformed input, unknown types. */
  | { frame: object };
