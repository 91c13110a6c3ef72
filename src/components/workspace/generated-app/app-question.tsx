import { type RefObject, useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { type AppQuestion, LONGEST_QUESTION } from "#shared/bridge/app-calls.ts";
import { Button } from "#src/components/ui/button.tsx";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { takeFocus } from "#src/components/ui/overlay/focus.ts";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { isComposing } from "#src/utils/composing.ts";
import { desktop } from "#src/utils/desktop.ts";

type Asked = { id: string; question: AppQuestion };

/** What the app at this address asks its user, one after the other. It stands still until it has the answer. */
export function useAppQuestion(src: string | undefined): Asked | undefined {
  const [asked, setAsked] = useState<readonly Asked[]>([]);
  const isOurs = useEffectEvent((address: string) => src !== undefined && address === URL.parse(src)?.origin);
  useEffect(
    () =>
      desktop()?.generatedApps?.onQuestion?.(({ src: from, id, question }) => {
        if (!question) setAsked((before) => before.filter((one) => one.id !== id));
        else if (isOurs(from)) setAsked((before) => [...before, { id, question }]);
      }),
    [],
  );
  return asked[0];
}

type AppQuestionDialogProps = Asked & {
  /** The app's name. */
  title: string;
  frame: RefObject<HTMLIFrameElement | null>;
};

/** Stands before the app alone: whatever it asks, and however often, the user can go elsewhere. */
export function AppQuestionDialog({ id, question: { kind, text, value }, title, frame }: AppQuestionDialogProps) {
  const { t } = useTranslation("common");
  const form = useRef<HTMLFormElement>(null);
  const [given, setGiven] = useState(value);
  const [titleId, textId] = [useId(), useId()];
  useFocusReturn(form);
  useEffect(() => {
    // Who writes elsewhere goes on writing.
    const { activeElement } = document;
    if (activeElement !== frame.current && activeElement !== document.body) return;
    const first = form.current?.querySelector<HTMLElement>("input, [type=submit]");
    takeFocus(first);
    if (first instanceof HTMLInputElement) first.select();
  }, [frame]);
  const answer = (said: string | null) => desktop()?.generatedApps?.answerQuestion?.(id, said);
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || isComposing(event)) return;
    event.preventDefault();
    event.stopPropagation();
    answer(null);
  });
  useEffect(() => {
    const { current } = form;
    const hear = (event: KeyboardEvent) => onKey(event);
    current?.addEventListener("keydown", hear);
    return () => current?.removeEventListener("keydown", hear);
  }, []);
  return (
    <div className="absolute inset-0 grid place-items-center bg-scrim p-4">
      <form
        ref={form}
        role="alertdialog"
        aria-labelledby={titleId}
        aria-describedby={textId}
        className="flex max-h-full w-full max-w-90 flex-col gap-4 overflow-y-auto rounded-dialog bg-elevated p-6 shadow-float"
        onSubmit={(event) => {
          event.preventDefault();
          answer(kind === "prompt" ? given : "");
        }}
      >
        <h2 id={titleId} className="text-title font-semibold wrap-anywhere">
          <ForeignText>{title}</ForeignText>
        </h2>
        <p id={textId} className="text-small wrap-anywhere whitespace-pre-line text-secondary">
          <ForeignText>{text}</ForeignText>
        </p>
        {kind === "prompt" && (
          <Input
            aria-labelledby={textId}
            maxLength={LONGEST_QUESTION}
            value={given}
            onChange={({ target }) => setGiven(target.value)}
          />
        )}
        <div className="flex flex-wrap justify-end gap-2">
          {kind !== "alert" && (
            <Button type="button" variant="outline" onClick={() => answer(null)}>
              {t("cancel")}
            </Button>
          )}
          <Button type="submit">{t(kind === "alert" ? "close" : "confirm")}</Button>
        </div>
      </form>
    </div>
  );
}
