import { createHash } from "node:crypto";
import { SERVICES } from "./services.ts";

/** What agents are taught about services; devices fetch it by themselves. */
export const guideRelease = (region: string) => ({
  schema: "morvane.connector.guides/v1",
  region: region === "CN" ? "cn" : "overseas",
  version: "2027.01.1",
  reader_version: 3,
  software_protocol: 2,
  bundle_sha256: createHash("sha256").update(`guides ${region}`).digest("hex"),
  bundle_bytes: 182_044,
  providers: SERVICES.map(({ id }) => id.replaceAll("-", "_")).map((id) => ({
    provider_id: id,
    path: `guides/${id}.md`,
    tool_contract: `${id}/v1`,
  })),
});
