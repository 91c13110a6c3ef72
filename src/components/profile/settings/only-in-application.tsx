import { Monitor } from "lucide-react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/profile.ts";

/** In a browser, in the place of a page that only the application has: whoever looks for it learns where it is. */
export function OnlyInApplication() {
  const { t } = useTranslation("profile");
  return <EmptyState icon={Monitor} title={t("desktopOnly.title")} description={t("desktopOnly.text")} />;
}
