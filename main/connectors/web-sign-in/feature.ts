import { connectorWebSessionCalls } from "#shared/bridge/connector-calls.ts";
import { cloudAddresses, SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import type { Feature } from "../../host.ts";
import { ConnectorWebSessionManager } from "./manager.ts";
import { nasAdapter } from "./nas.ts";
import { playedWeRead } from "./played-weread.ts";
import { openSignInWindow } from "./sign-in-window.ts";
import { weReadAdapter } from "./weread.ts";

/** Signs the user in to services that have no other way than their own page. */
export const connectorWebSessions: Feature = ({ serve, shell, main, quit, settings, tray }) => {
  const isSimulated = settings[SIMULATED_HOME_SETTING] === "1";
  const clouds = REGIONS.flatMap((region) => cloudAddresses(settings, region) ?? []);
  const plays = isSimulated ? playedWeRead(settings) : undefined;
  const sessions = new ConnectorWebSessionManager({
    adapters: [nasAdapter, weReadAdapter],
    gateways: new Set(clouds.map(({ api }) => new URL(api).origin)),
    allowDevelopmentLoopback: isSimulated,
    isTrustedSender: ({ window }) => window === main.current,
    openWindow: (policy) => openSignInWindow(shell.sessions, policy, plays, tray.locale),
    publishResult: ({ window, page }, result) => {
      if (window.page === page) events.onResult(result, window);
    },
  });
  const events = serve(connectorWebSessionCalls, {
    capabilities: () => sessions.capabilities(),
    start: (request, caller) => sessions.start(caller, request),
    cancel: (attemptID, caller) => sessions.cancel(caller, attemptID),
  });
  quit.addStep("connector sessions", () => sessions.shutdown());
};
