import { t as say } from "#src/i18n/profile.ts";

/** Which cloud somebody has signed in to, as people call it. */
export function loginRecordRegionLabel(region = ""): string {
  if (/^(overseas|intl|international)$/i.test(region)) return say("profile:security.regions.international");
  return /^(china|cn)$/i.test(region) ? say("profile:security.regions.china") : region;
}
