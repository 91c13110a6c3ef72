import { filledText, record, text } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import { gatewayEnvelope } from "./envelopes.ts";
import { family, signedAiBearer } from "./families.ts";
import type { Cloud } from "./cloud.ts";
import type { Account } from "./state.ts";

/** The agreement about cloud models that holds as long as a test doesn't change it. */
export const FIRST_AGREEMENT = "2026-10";

const path = "/api/vorn/v1/cloud";

/** Whether an account lets models of the cloud answer. */
export const cloudConsent = family(signedAiBearer, gatewayEnvelope, (route) => [
  route("GET", `${path}/authorization-status`, noBody, (_asked, { cloud, account }) => stateOf(cloud, account)),
  route(
    "POST",
    `${path}/authorize`,
    record({ agreement_version: filledText(100), agreement_type: text(100) }),
    ({ body }, { cloud, account }) => {
      const isCurrent = body.agreement_version === cloud.agreement;
      account.cloudConsent = { version: body.agreement_version, at: iso(cloud.now()) };
      return { success: isCurrent, ...stateOf(cloud, account) };
    },
  ),
  route("POST", `${path}/revoke-authorize`, record({ reason: text(100) }), ({ body: _why }, { cloud, account }) => {
    delete account.cloudConsent;
    return { success: true, ...stateOf(cloud, account), revoked_at: iso(cloud.now()) };
  }),
]);

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();

const stateOf = ({ agreement }: Cloud, { cloudConsent: given }: Account) => ({
  authorized: given !== undefined,
  agreement_type: "cloud_model",
  agreement_version: given?.version ?? "",
  current_agreement_version: agreement,
  authorized_at: given?.at ?? null,
  revoked_at: null,
});
