import { webServiceCalls } from "#shared/bridge/web-service-calls.ts";
import { cloudAddresses, SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { PEER_DIRECTORY_PATH, REGIONS } from "#shared/cloud-protocol.ts";
import type { Feature } from "../host.ts";
import { RouteAdmission } from "./admission.ts";
import { WebServiceTransportController } from "./transport.ts";

export const webService: Feature = ({ serve, settings, devices, tunnels, quit }) => {
  const clouds = REGIONS.flatMap((region) => cloudAddresses(settings, region) ?? []);
  const transport = new WebServiceTransportController({
    admission: new RouteAdmission({
      tunnels: tunnels.ofPages,
      peerDirectories: clouds.map(({ connectivity }) => connectivity + PEER_DIRECTORY_PATH),
    }),
    isTrustedSender: ({ window, page }) => window.role === "main" && !page.life.ended,
    getDevice: (sn) => devices.get(sn),
    loopbackToo: settings[SIMULATED_HOME_SETTING] === "1",
    watchRequest: tunnels.leftovers.beginRendererCleanupRequest,
  });
  quit.addStep("web service", () => transport.written());

  serve(webServiceCalls, {
    request: (operation, caller) => transport.request(operation, caller),
    openSse: (operation, caller) => transport.openSse(operation, caller),
    readSse: (streamId, caller) => transport.readSse(streamId, caller),
    cancelSse: (streamId, caller) => transport.cancelSse(streamId, caller),
    cancelRequest: (id, caller) => transport.cancelRequest(id, caller),
    uploadAppPackage: (upload, caller) => transport.uploadAppPackage(upload, caller),
  });
};
