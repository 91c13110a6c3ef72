import { flag, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const HARDWARE = "/api/v1/hardware-connectors";

type Named = Record<string, unknown> & { printer_id: string };
const printers = keptFor(() => new Map<string, Named>());
const television = keptFor(() => ({
  target_id: "living-room",
  display_name: "Living room",
  protocol: "dlna",
  connection_state: "available",
  capabilities: ["image", "video"],
}));

/** Two cameras are in the network; one of them still wants its password. */
const CAMERAS = [
  {
    candidate_id: "front-door",
    type: "camera",
    name: "Front door",
    capabilities: ["live", "motion"],
    connection_status: "connected",
  },
  { candidate_id: "garden", type: "camera", name: "Garden", capabilities: ["live"], connection_status: "needs_setup" },
];

/** Printers that the user adds, and one television. */
export const hardwareEndpoints: Endpoint[] = [
  endpoint("GET", `${HARDWARE}/printers`, noBody, (_, device) => ok({ printers: [...printers(device).values()] })),
  endpoint("POST", `${HARDWARE}/printers`, plainRecord, ({ body }, device) => {
    const printer = { ...body, printer_id: `printer-${printers(device).size + 1}` };
    printers(device).set(printer.printer_id, printer);
    return { ...ok(printer), status: 201 };
  }),
  endpoint("PUT", `${HARDWARE}/printers/:id`, plainRecord, ({ params, body }, device) => {
    const printer = { ...body, printer_id: params.id };
    printers(device).set(params.id, printer);
    return ok(printer);
  }),
  endpoint("DELETE", `${HARDWARE}/printers/:id`, noBody, ({ params }, device) =>
    printers(device).delete(params.id) ? ok() : notFound("no such printer"),
  ),
  endpoint("POST", `${HARDWARE}/discover`, plainRecord, ({ body }, device) => {
    const types = body["requested_types"];
    const screen = television(device);
    const found = [
      ...CAMERAS,
      {
        candidate_id: screen.target_id,
        type: "tv",
        name: screen.display_name,
        capabilities: screen.capabilities,
        connection_status: screen.connection_state,
      },
    ];
    return ok({ candidates: found.filter(({ type }) => !Array.isArray(types) || types.includes(type)) });
  }),
  endpoint("PUT", `${HARDWARE}/cameras/agents/:agent/access`, record({ level: text(16) }), ({ body }) => ok(body)),
  endpoint("GET", `${HARDWARE}/pc-nodes`, noBody, () => ok({ nodes: [] })),
  endpoint("GET", `${HARDWARE}/client-devices`, noBody, () => ok({ items: [] })),
  endpoint("GET", `${HARDWARE}/cameras/capabilities`, noBody, () => ok({})),
  endpoint("GET", "/api/v1/tv/targets", noBody, (_, device) => ok({ targets: [television(device)] })),
  endpoint("POST", "/api/v1/tv/discover", noBody, (_, device) => ok({ targets: [television(device)] })),
  endpoint("PUT", "/api/v1/tv/targets/:id/connection", record({ connected: flag }), ({ params, body }, device) => {
    const target = television(device);
    if (params.id !== target.target_id) return notFound("no such television");
    return ok(Object.assign(target, { connection_state: body.connected ? "connected" : "available" }));
  }),
  endpoint("POST", "/api/v1/tv/sessions", plainRecord, ({ body }) => ({
    ...ok({ ...body, session_id: "show-1" }),
    status: 201,
  })),
  endpoint("POST", "/api/v1/tv/sessions/:id/actions", plainRecord, ({ params }) => ok({ session_id: params.id })),
];
