import { useMemo } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { isRenderableInboundImage } from "#src/utils/inbound-media.ts";
import { PictureRow } from "./picture-row.tsx";

/** Pictures that came along with a message. Nothing is fetched for them. */
export function MessageInboundMedia({ media, align }: { media: readonly string[]; align: "left" | "right" }) {
  const { t } = useTranslation("chat");
  // To look through megabytes takes time.
  const urls = useMemo(() => media.filter(isRenderableInboundImage), [media]);
  const pictures = urls.map((url, at) => ({ name: t("inboundImage", { index: at + 1 }), url: url.trim() }));
  return <PictureRow pictures={pictures} align={align} />;
}
