/**
 * Pages of outside services that the system's browser opens. Screens take the rules from here, so that the host notes
 * for the support which addresses were refused.
 */
import { onAuthorizationUrlRejected } from "#shared/authorization/refused-addresses.ts";
import { allowHostedStarts } from "#shared/authorization/allowed-addresses.ts";
import { HOSTED_STARTS_MARK } from "#shared/cloud-addresses.ts";
import { desktop } from "../../utils/desktop.ts";
import { servedSetting } from "../../utils/served-setting.ts";

export { normalizeOfficialLink, officialHostMatches } from "#shared/authorization/allowed-addresses.ts";
export {
  inspectExternalAuthorizationUrl,
  normalizeExternalAuthorizationUrl,
} from "#shared/authorization/refused-addresses.ts";
export { validateTelegramStartLink } from "#shared/authorization/telegram-links.ts";

allowHostedStarts(desktop()?.clouds?.hostedStarts ?? servedSetting(HOSTED_STARTS_MARK));

onAuthorizationUrlRejected((rejection) =>
  desktop()?.authorizationUrlRejected?.({ ...rejection, allowedOrigins: [...rejection.allowedOrigins] }),
);
