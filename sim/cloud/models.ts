import { CLOUD_MODELS_PATH, CLOUD_USER_CONFIG_PATH } from "#shared/cloud-protocol.ts";
import { noBody } from "../http/routes.ts";
import { gatewayEnvelope } from "./envelopes.ts";
import { family, signedAiBearer } from "./families.ts";

const CONFIG: Readonly<Record<string, string>> = { default_model_id: "pro" };

const model = (id: string, display_name: string) => ({ id, display_name, context_length: 200_000 });

export const cloudModels = family(signedAiBearer, gatewayEnvelope, (route) => [
  route("GET", CLOUD_MODELS_PATH, noBody, () => [model("lite", "Lite"), model("pro", "Pro"), model("max", "Max")]),
  route("GET", CLOUD_USER_CONFIG_PATH, noBody, ({ query }) => {
    const keys = query.get("keys")?.split(",");
    return Object.fromEntries(Object.entries(CONFIG).filter(([key]) => keys?.includes(key) ?? true));
  }),
]);
