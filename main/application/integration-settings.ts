import { integrationCalls } from "#shared/bridge/integration-calls.ts";
import type { Feature } from "../host.ts";

/** A detached chat asks for settings; the main window comes forward and shows them. */
export const integrationSettings: Feature = ({ serve, main }) => {
  const { onIntegrationSettings } = serve(integrationCalls, {
    openIntegrationSettings: (target) => {
      if (!main.current) return false;
      onIntegrationSettings(target, main.current);
      main.focus();
      return true;
    },
  });
};
