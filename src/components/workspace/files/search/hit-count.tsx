import { uiLocale, useTranslation } from "#src/i18n/content.ts";

/** Says how much was found to who can't see it, once the search is over. */
export function HitCount({ count }: { count: number | undefined }) {
  const { t } = useTranslation("content");
  return (
    <p role="status" className="sr-only">
      {count ? t("files.itemCount", { count, shown: count.toLocaleString(uiLocale()) }) : ""}
    </p>
  );
}
