import type { Off, Size } from "./shell.ts";

/** Foreign pages live apart from the application's own: other storage, no bridge, no served paths, no permissions. */
export type Sessions = {
  /** Forgets everything when it ends. */
  temporary(): Promise<Session>;
  /**
   * Keeps cookies and storage under this name over restarts. Absent where the browser can't do that. On Linux whoever
   * reads the user's files can read them.
   */
  kept?: (name: string) => Promise<Session>;
  /**
   * Pages without windows, in a browser that keeps cookies and storage under this name. It runs until the session ends,
   * and no longer than this process. The same name gives the same session.
   */
  unseen?: (name: string) => Promise<Session>;
  /** Ends that browser, and deletes all that it has kept: at the latest when the application starts again. */
  forgetUnseen?: (name: string) => Promise<void>;
};

export type Filter = (address: string, isWithinPage?: boolean, isFromHome?: boolean) => boolean | Promise<boolean>;

export type Session = {
  readonly pages: readonly ForeignPage[];
  open(address: string, size?: Size): Promise<ForeignPage>;
  /**
   * Asked for every document that a page of this session wants to load; false refuses it. Pages without windows ask also
   * for the frames within them, and wait for an answer that takes its time; they ask again before they show what has come
   * from this computer or the network around it.
   */
  setFilter(allows: Filter): void;
  /** Closes the session's pages. */
  end(): Promise<void>;
};

export type ForeignPage = {
  readonly address: string;
  readonly closed: boolean;
  /** The cookies of the whole session. */
  cookies(): Promise<Cookie[]>;
  setCookies(cookies: readonly Cookie[]): Promise<void>;
  onAddress(listener: (address: string) => void): Off;
  onClosed(listener: () => void): Off;
  /**
   * Hears one event of the browser's debugging protocol in this page, once a command has switched it on. Requests are
   * those of its workers, too.
   */
  on(event: string, listener: (parameters: Record<string, unknown>) => void): Off;
  /** The page wanted to open a window with this address. None opens by itself; `byUser` tells a click from a script. */
  onWantsWindow(listener: (address: string, byUser: boolean) => void): Off;
  screenshot(): Promise<Uint8Array>;
  /** One command of the browser's debugging protocol, for this page alone. */
  command(method: string, parameters?: Record<string, unknown>): Promise<unknown>;
  close(): Promise<void>;
};

export type Cookie = {
  name: string;
  value: string;
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  /** Seconds since 1970; absent for a cookie that ends with the session. */
  expires?: number;
};
