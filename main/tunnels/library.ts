/** The outside library that reaches devices peer to peer: it maps a port of this computer to a port of a peer. */
export type PeertunLibrary = {
  /** 0 when the configuration was taken. */
  setCfgParam(configuration: string): number;
  /** 0 when it has started. */
  start(reserved: "", system: string, onEvent: (event: number, parameter: unknown) => void): number;
  stop(): void;
  /** Listens at `local` and leads to `remote` as the peer sees it, both "127.0.0.1:port". */
  connectAdd(peerId: string, first: 0, second: 0, remote: string, local: string): Promise<unknown>;
  connectLocalDelete(local: string): Promise<unknown>;
  /** `code` 0 when it is answered; `type` 0 or 65535 when the peer isn't online. */
  getPeerInfo(peerId: string): Promise<unknown>;
  getVersion?(): string;
};

/** Numbers of the library's events, with what comes beside them. */
export const LIBRARY_EVENTS = {
  stopped: 0,
  signedIn: 1,
  signedOut: 2,
  /** The peer's id. */
  peerUp: 3,
  /** The peer's id. */
  peerDown: 4,
  /** The local address, "127.0.0.1:port". */
  tunnelDeleted: 5,
} as const;

/** Both texts are the library's own; it reads them as JSON. */
export type LibraryConfiguration = { server: string; relay: string };
export type LibrarySystem = { nodeId: string; platform: string };

export const loopback = (port: number): string => `127.0.0.1:${port}`;
