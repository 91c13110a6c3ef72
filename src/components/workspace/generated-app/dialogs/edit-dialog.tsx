import { useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useCloseForm } from "#src/hooks/use-close-form.ts";
import { t as translate, useTranslation } from "#src/i18n/apps.ts";
import { AppIconImageError, LARGEST_ICON_FILE, normalizeAppIconImage } from "#src/services/apps/icon-image.ts";
import type { NativeAppChanges } from "#src/services/local-server/domains/installed-apps.ts";
import { failureReason } from "#src/services/local-server/index.ts";
import { type AppEditForm, nasAppEditSentFields, rejectedNasAppEditField } from "#src/stores/device-apps/app-edit.ts";
import { AppIcon } from "../app-icon.tsx";

/** Never the browser's own words. */
export function appIconImageErrorMessage(error: unknown, t: typeof translate): string {
  const failure = error instanceof AppIconImageError ? error.failure : undefined;
  if (failure === "invalid-type") return t("apps:edit.iconImageNotImage");
  if (failure === "output-too-large") return t("apps:edit.iconImageTooLarge");
  if (failure !== "input-too-large") return t("apps:edit.iconImageFailed");
  return t("apps:edit.iconImageInputTooLarge", { mb: Math.round(LARGEST_ICON_FILE / (1024 * 1024)) });
}

const REJECTED: Record<string, "nameRejected" | "descriptionRejected" | "iconRejected"> = {
  display_name: "nameRejected",
  description: "descriptionRejected",
  icon_emoji: "iconRejected",
  icon_image: "iconRejected",
};

type AppEditDialogProps = {
  name: string;
  form: AppEditForm;
  /** What of the form isn't as it was. */
  changesOf: (form: AppEditForm) => NativeAppChanges;
  /** Answers false when the page has gone to another device. */
  onSave: (changes: NativeAppChanges) => Promise<boolean>;
  onClose: () => void;
};

/** The name, the words and the picture of an app. */
export function AppEditDialog({ name, form: before, changesOf, onSave, onClose }: AppEditDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [form, setForm] = useState(before);
  const [busy, setBusy] = useState(false);
  const file = useRef<HTMLInputElement>(null);
  const change = (changes: Partial<AppEditForm>) => setForm((now) => ({ ...now, ...changes }));

  const close = useCloseForm(() => nasAppEditSentFields(changesOf(form)).length > 0, onClose);

  const save = async () => {
    if (busy || !form.name.trim()) return;
    const changes = changesOf(form);
    const sent = nasAppEditSentFields(changes);
    if (!sent.length) return onClose();
    setBusy(true);
    try {
      if (await onSave(changes)) onClose();
    } catch (error) {
      const rejected = REJECTED[rejectedNasAppEditField(error, sent) ?? ""] ?? "failed";
      notify.error(translate(`apps:edit.${rejected}`, { message: failureReason(error) }));
    } finally {
      setBusy(false);
    }
  };
  const choose = async (picture: File | undefined) => {
    if (!picture) return;
    try {
      change({ iconImage: await normalizeAppIconImage(picture) });
    } catch (error) {
      notify.error(appIconImageErrorMessage(error, translate));
    }
  };
  return (
    <Modal open onClose={() => !busy && close()} title={t("apps:edit.title", { name })} bodyClassName="pt-3">
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <div className="flex items-center gap-4">
          <AppIcon app={{ icon_emoji: form.icon, icon_image: form.iconImage }} className="size-16 text-[2.5rem]" />
          <div className="flex flex-wrap gap-2">
            <input
              ref={file}
              type="file"
              accept="image/*"
              hidden
              onChange={(event) => {
                void choose(event.target.files?.[0]);
                event.target.value = "";
              }}
            />
            <Button variant="outline" size="sm" onClick={() => file.current?.click()}>
              {t("apps:edit.picture")}
            </Button>
            {form.iconImage && (
              <Button variant="ghost" size="sm" onClick={() => change({ iconImage: "" })}>
                {t("apps:edit.noPicture")}
              </Button>
            )}
          </div>
        </div>
        <div className="grid grid-cols-[minmax(0,1fr)_96px] gap-3">
          <Field label={t("apps:edit.name")}>
            {(control) => (
              <Input
                {...control}
                required
                maxLength={200}
                value={form.name}
                onChange={(event) => change({ name: event.target.value })}
              />
            )}
          </Field>
          <Field label={t("apps:edit.icon")}>
            {(control) => (
              <Input
                {...control}
                title={t("apps:edit.iconNote")}
                maxLength={40}
                value={form.icon}
                onChange={(event) => change({ icon: event.target.value })}
              />
            )}
          </Field>
        </div>
        <Field label={t("apps:edit.description")}>
          {(control) => (
            <Input
              {...control}
              maxLength={2000}
              value={form.description}
              onChange={(event) => change({ description: event.target.value })}
            />
          )}
        </Field>
        <div className="flex justify-end gap-2 pt-1">
          <Button variant="outline" disabled={busy} onClick={close}>
            {t("cancel")}
          </Button>
          <Button type="submit" busy={busy} disabled={!form.name.trim()}>
            {t("apps:edit.save")}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
