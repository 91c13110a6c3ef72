import { isRecord } from "#shared/readers.ts";
import type { NativeApp, NativeAppChanges } from "#src/services/local-server/domains/installed-apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";

/** What the user can change of an app. The icon is one sign, the picture a data address or nothing. */
export type AppEditForm = { name: string; description: string; icon: string; iconImage: string };
type Texts = Pick<DeviceApp, "display_name" | "description" | "icon_emoji" | "icon_image">;

const signs = new Intl.Segmenter(undefined, { granularity: "grapheme" });
export const firstSign = (text: string): string => [...signs.segment(text.trim())][0]?.segment ?? "";

/** Only what differs is sent. An empty name or sign changes nothing. */
export function diffNasAppEdit(app: Texts, form: AppEditForm): NativeAppChanges {
  const [name, description, icon, image] = [form.name, form.description, firstSign(form.icon), form.iconImage].map(
    (text) => text.trim(),
  ) as [string, string, string, string];
  return {
    ...(name && name !== app.display_name.trim() && { display_name: name }),
    ...(description !== app.description.trim() && { description }),
    ...(icon && icon !== firstSign(app.icon_emoji) && { icon_emoji: icon }),
    ...(image !== app.icon_image.trim() && { icon_image: image }),
  };
}

/**
 * The same for an app of our own. What is as it was by itself is stored as an empty text: so it follows the language of
 * the interface again.
 */
export function diffNativeAppEdit(
  item: Pick<NativeApp, keyof Texts>,
  form: AppEditForm,
  defaults: { name: string; description: string },
): NativeAppChanges {
  const name = form.name.trim();
  const stored = {
    ...form,
    description: form.description.trim() === defaults.description ? "" : form.description,
    name: "",
  };
  const storedName = name === defaults.name ? "" : name;
  return {
    ...(name && storedName !== item.display_name.trim() && { display_name: storedName }),
    ...diffNasAppEdit(item, stored),
  };
}

export const nasAppEditSentFields = (changes: NativeAppChanges): string[] =>
  Object.entries(changes).flatMap(([field, value]) => (value === undefined ? [] : [field]));

/** The field that the device didn't take, if it says so and it was sent. */
export function rejectedNasAppEditField(error: unknown, sent: readonly string[]): string | undefined {
  const field = error instanceof LocalServerError && isRecord(error.data) ? error.data["field"] : undefined;
  return sent.find((name) => name === field);
}
