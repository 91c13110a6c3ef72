import { randomUUID } from "node:crypto";
import type { Page, ShellWindow } from "#platform/shell.ts";
import type { RenewedToken, TokenKind } from "#shared/bridge/auth-calls.ts";

const PATIENCE_MS = 30_000;
type Asked = { page: Page; answer: (token: RenewedToken | null) => void };

/**
 * Windows that show what comes from elsewhere never hold what renews the account's tokens. The main window's page renews
 * them when one of these needs it.
 */
export class TokenWishes {
  readonly #asked = new Map<string, Asked>();
  readonly #main: () => ShellWindow | undefined;
  readonly #tell: (wish: { id: string; kind: TokenKind }, window: ShellWindow) => void;

  constructor(
    main: () => ShellWindow | undefined,
    tell: (wish: { id: string; kind: TokenKind }, to: ShellWindow) => void,
  ) {
    this.#main = main;
    this.#tell = tell;
  }

  /** Null when the account has none. Fails when nobody could ask the cloud. */
  renew(kind: TokenKind): Promise<RenewedToken | null> {
    const window = this.#main();
    const page = window?.page;
    if (!page) return Promise.reject(new Error("the main window isn't there"));
    const id = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<RenewedToken | null>();
    const late = setTimeout(() => reject(new Error("the main window doesn't answer")), PATIENCE_MS);
    this.#asked.set(id, { page, answer: resolve });
    this.#tell({ id, kind }, window);
    return promise.finally(() => {
      clearTimeout(late);
      this.#asked.delete(id);
    });
  }

  answered(id: string, token: RenewedToken | null, page: Page): void {
    const asked = this.#asked.get(id);
    if (asked?.page === page) asked.answer(token);
  }
}
