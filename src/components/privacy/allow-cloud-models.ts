import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/privacy.ts";
import { review } from "./review-consent.ts";

/** After a reply was refused for want of a yes, whatever this window remembers of one. */
export async function allowCloudModels(): Promise<void> {
  if (await review()) notify.success(t("privacy:cloud.allowed"), { id: "cloud-models" });
}
