import { webServiceCalls } from "#shared/bridge/web-service-calls.ts";
import type { Feature } from "../host.ts";
import { WebServiceTransportController } from "./transport.ts";

export const webService: Feature = ({ serve, native, tunnels, quit, given }) => {
  const transport = new WebServiceTransportController({
    native,
    given,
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
