import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/community.ts";

/** The cloud can't make a copy of somebody's template yet. */
export const showSiteRemixComingSoon = (): void => void notify.info(t("community:site.remixSoon"), { id: "remix" });
