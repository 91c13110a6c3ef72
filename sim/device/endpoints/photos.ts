import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { ok } from "../replies.ts";

/** An album without photos. */
export const photoEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/file/face/clusters", noBody, () => ok({ clusters: [] })),
  endpoint("GET", "/api/v1/file/index/list-by-category", noBody, () => ok({ total: 0, items: [] })),
  endpoint("GET", "/api/v1/file/map/clusters", noBody, () => ok({ precision: 4, clusters: [] })),
  endpoint("GET", "/api/v1/file/map/photos", noBody, () => ok({ items: [], total: 0 })),
  endpoint("GET", "/api/v1/file/map/places", noBody, () => ok({ items: [], total: 0 })),
  endpoint("GET", "/api/v1/file/map/places/photos", noBody, () => ok({ items: [], total: 0 })),
];
