import { createHash } from "node:crypto";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { ok } from "../replies.ts";

export const appEndpoints: Endpoint[] = [
  endpoint("POST", "/api/v1/apps/admin/import", noBody, ({ bytes }) => {
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    return ok({ id: `app-${sha256.slice(0, 8)}`, size: bytes.length, sha256 });
  }),
];
