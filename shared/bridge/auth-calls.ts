import { filledText, finite, nullable, oneOf, type ReadBy, record, text } from "../readers.ts";
import { chatWindows, group, mainWindow, oneWay, request, subscription, viewerWindows } from "./kinds.ts";

const tokenKind = oneOf("account", "ai");
export type TokenKind = NonNullable<ReturnType<typeof tokenKind>>;
/** It is good for some minutes, and renews nothing. */
const renewedToken = record({ token: filledText(), expiresAt: finite });
export type RenewedToken = ReadBy<typeof renewedToken>;

export const authCalls = group("auth", {
  /** One window at a time refreshes the session's tokens. */
  acquireRefreshLock: request({ answers: text(64), from: chatWindows }),
  releaseRefreshLock: request({ accepts: text(64), from: chatWindows }),
  /** The other windows have the main one do it. */
  renewToken: request({ accepts: tokenKind, answers: nullable(renewedToken), from: viewerWindows }),
  onTokenWanted: subscription({ gives: record({ id: text(64), kind: tokenKind }), to: mainWindow, waits: true }),
  giveToken: oneWay({ accepts: [text(64), nullable(renewedToken)], from: mainWindow }),
});
