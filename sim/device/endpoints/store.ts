import {
  filledText,
  finite,
  from,
  oneOf,
  openRecord,
  optional,
  or,
  plainRecord,
  record,
  type Reader,
  text,
} from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { importPackage } from "../apps/packages.ts";
import { deviceStoreOf, installedFromStore, takeOrder } from "../apps/store.ts";
import { checkSubmission, publishedApps, submissionItems, submitApp } from "../apps/submissions.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

const FEATURES = ["native_apps", "native_apps_manage"];
const METHODS = ["store.qapp.install", "store.qapp.progress", "store.qapp.update"];

const target: Reader<Record<string, unknown>> = or(plainRecord, {});
const order = record({
  method: oneOf("store.qapp.install", "store.qapp.update"),
  attempt_id: filledText(128),
  asset: record({
    id: filledText(128),
    display_name: text(400),
    slug: filledText(64),
    icon_emoji: optional(text(40)),
    icon_image: optional(text(65_536)),
  }),
  release: record({ id: filledText(128), version: text(64) }),
  artifact: record({ size_bytes: optional(finite) }),
  target,
  callback: record({ url: filledText(2000), token: filledText(200) }),
});
const SUBMISSION = "/api/v1/apps/:name/store-submission";

/** Apps that come from the store or as a file, and those on their way into the store. */
export const storeEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/store/capabilities", noBody, () =>
    ok({ arch: "aarch64", features: FEATURES, methods: METHODS }),
  ),
  endpoint("POST", "/api/v1/store/dispatch", order, ({ body }, device) => {
    if (body.target["device_sn"] !== device.sn) return refusal(403, "meant for another device", { code: 20_031 });
    takeOrder(device, body);
    return ok({ accepted: true, method: body.method, attempt_id: body.attempt_id });
  }),
  endpoint("GET", "/api/v1/store/qapps/installed", noBody, (_, device) => ok({ items: installedFromStore(device) })),
  endpoint("GET", "/api/v1/store/qapps/installs", noBody, (_, device) => ok({ items: deviceStoreOf(device).attempts })),
  endpoint("POST", "/api/v1/apps/admin/import", noBody, ({ bytes, query }, device) =>
    importPackage(device, bytes, query),
  ),
  endpoint("GET", "/api/v1/apps/admin/store-submissions", noBody, ({ query }, device) =>
    ok({
      items: submissionItems(device),
      apps: null,
      published: publishedApps(device),
      source: query.get("cached") ? "local" : "cloud",
    }),
  ),
  endpoint("GET", `${SUBMISSION}/check`, noBody, ({ params }, device) => {
    const check = checkSubmission(device, params.name);
    return check ? ok(check) : notFound("no such app");
  }),
  endpoint("GET", SUBMISSION, noBody, ({ params }, device) => {
    const item = submissionItems(device).find(({ app }) => app === params.name);
    return item ? ok(item) : notFound("no submission");
  }),
  endpoint(
    "POST",
    SUBMISSION,
    openRecord({ name: from("display_name", filledText(400)), declaration: optional(text(40)) }),
    ({ params, body }, device) => {
      const check = checkSubmission(device, params.name);
      if (!check) return notFound("no such app");
      if (!check.can_submit)
        return refusal(422, "can't be submitted", { data: { reason: "store_submit_refused", precheck: check } });
      const job = submitApp(device, params.name, body.declaration === undefined ? "new_version" : "new_app");
      if (job === "running")
        return refusal(409, "running", {
          type: "conflict",
          reason: "operation_conflict",
          data: { reason: "operation_conflict" },
        });
      return ok({ job });
    },
  ),
];
