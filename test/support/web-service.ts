import { onTestFinished, vi } from "vitest";
import { hostWebService } from "#src/services/local-server/web-service/host-web-service.ts";
import type { WebService } from "#src/services/local-server/web-service/web-service.ts";

/** For one test, requests go through this web service of the device in place of the host's. */
export function offerWebService({ admits, carry }: WebService): void {
  const spies = [
    vi.spyOn(hostWebService, "admits").mockImplementation(admits),
    vi.spyOn(hostWebService, "carry").mockImplementation(carry),
  ];
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
  });
}
