import { filledText, finite, nullable, oneOf, type ReadBy, record, text } from "../readers.ts";
import { group, mainWindow, oneWay, request, subscription, windowsBeside } from "./kinds.ts";

const tokenKind = oneOf("account", "ai");
export type TokenKind = NonNullable<ReturnType<typeof tokenKind>>;
/** It is good for some minutes, and renews nothing. */
const renewedToken = record({ token: filledText(), expiresAt: finite });
export type RenewedToken = ReadBy<typeof renewedToken>;

export const authCalls = group("auth", {
  /** One page at a time refreshes the session's tokens. A main window may still do so when the next one has come. */
  acquireRefreshLock: request({ answers: text(64), from: mainWindow }),
  releaseRefreshLock: request({ accepts: text(64), from: mainWindow }),
  /** The other windows have the main one do it. */
  renewToken: request({ accepts: tokenKind, answers: nullable(renewedToken), from: windowsBeside }),
  onTokenWanted: subscription({ gives: record({ id: text(64), kind: tokenKind }), to: mainWindow, waits: true }),
  giveToken: oneWay({ accepts: [text(64), nullable(renewedToken)], from: mainWindow }),
});
