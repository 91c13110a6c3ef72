import { allowHostedStarts } from "#shared/authorization/allowed-addresses.ts";
import { validateConnectorAuthorizationLaunch } from "#shared/authorization/connector-launch.ts";
import { authorizationCalls } from "#shared/bridge/connector-calls.ts";
import { HOSTED_STARTS_SETTING } from "#shared/cloud-addresses.ts";
import type { Feature } from "../host.ts";
import { openExternalAuthorization } from "./open-authorization.ts";
import { authorizationRejectionLogPath, rejectionLog } from "./rejection-log.ts";

/** Opens the authorization pages of outside services, and notes which addresses were refused. */
export const authorizationPages: Feature = ({ serve, outside, main, folder, log, settings }) => {
  allowHostedStarts(settings[HOSTED_STARTS_SETTING]);
  const appendRejection = rejectionLog(authorizationRejectionLogPath(folder), log);
  serve(authorizationCalls, {
    openAuthorizationUrl: (url, { window }) =>
      openExternalAuthorization({
        url,
        trustedSender: window === main.current,
        openExternal: (address) => outside.handOver(address),
        appendRejection,
        log,
      }),
    authorizationUrlRejected: (rejection, { window }) => {
      if (window !== main.current) return;
      appendRejection({ ...rejection, referenceId: rejection.referenceId ?? null }, "renderer", new Date());
    },
    // The browser shows every service's page, also where the service has a program of its own.
    startConnectorAuthorization: async (record, { window }) => {
      const launch = window === main.current ? validateConnectorAuthorizationLaunch(record) : null;
      const opened = !!launch && (await outside.handOver(launch.fallback_url).catch(() => false));
      return { opened, target: "browser" };
    },
  });
};
