import { useEffect, useRef, useState } from "react";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { canonicalConnectorJSON } from "#src/services/connectors/custom/payload.ts";
import { Visible } from "./visible.tsx";

/** What a device would start. */
export type Program = {
  device: string;
  deviceSn: string;
  command: string;
  args: readonly string[];
  variables: readonly string[];
  /** Whatever else it is given. */
  others: readonly string[];
};

type Asked = { program: Program; answer: (yes: boolean) => void };

/**
 * Asks before a device starts a program. Nothing of it is shortened, and what was agreed to is exactly what was shown:
 * one changed letter is another program.
 */
export function useProgramQuestion() {
  const [asked, setAsked] = useState<Asked>();
  const agreed = useRef(new Set<string>());
  const waiting = useRef<Asked>(undefined);
  useEffect(() => () => waiting.current?.answer(false), []);
  const ask = (program: Program): Promise<boolean> => {
    const key = canonicalConnectorJSON(program);
    if (agreed.current.has(key)) return Promise.resolve(true);
    waiting.current?.answer(false);
    return new Promise((resolve) => {
      const question: Asked = {
        program,
        answer: (yes) => {
          if (yes) agreed.current.add(key);
          if (waiting.current === question) waiting.current = undefined;
          setAsked((now) => (now === question ? undefined : now));
          resolve(yes);
        },
      };
      waiting.current = question;
      setAsked(question);
    });
  };
  return { ask, question: asked && <ProgramQuestion {...asked} /> };
}

function ProgramQuestion({ program, answer }: Asked) {
  const { t } = useTranslation("connections");
  const { device, command, args, variables, others } = program;
  const list = useRef<HTMLOListElement>(null);
  // Whoever hasn't seen the end can't agree to it.
  const [isSeen, setSeen] = useState<boolean>();
  const look = () => {
    const box = list.current;
    if (box) setSeen((before) => before === true || box.scrollTop + box.clientHeight >= box.scrollHeight - 4);
  };
  return (
    <AlertDialog open onOpenChange={(open) => !open && answer(false)}>
      <AlertDialogContent
        className="max-w-130 gap-4"
        onOpenAutoFocus={() => requestAnimationFrame(look)}
        data-testid="program-question"
      >
        <AlertDialogHeader>
          <AlertDialogTitle>{t("program.title", { device })}</AlertDialogTitle>
          <AlertDialogDescription>{t("program.text", { device })}</AlertDialogDescription>
        </AlertDialogHeader>
        <ol
          ref={list}
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- scrolls by keyboard
          tabIndex={0}
          aria-label={t("program.command")}
          className="max-h-64 shrink-0 overflow-y-auto rounded-card bg-code py-2.5 font-mono text-footnote [counter-reset:part]"
          onScroll={look}
        >
          {[command, ...args].map((word, at) => (
            <li
              key={at}
              className="relative py-0.5 pr-4 pl-11 wrap-anywhere whitespace-pre-wrap [counter-increment:part] before:absolute before:left-0 before:w-7 before:text-right before:text-tertiary before:content-[counter(part)]"
            >
              <Visible text={word} strong={at === 0} />
            </li>
          ))}
          {others.map((line) => (
            <li key={line} className="py-0.5 pr-4 pl-11 wrap-anywhere text-secondary">
              <Visible text={line} />
            </li>
          ))}
        </ol>
        {variables.length > 0 && (
          <p className="text-footnote text-secondary">
            {t("program.variables")}{" "}
            {variables.map((name) => (
              <code key={name} className="mr-2 font-mono text-primary wrap-anywhere">
                <Visible text={name} />
              </code>
            ))}
          </p>
        )}
        <p role="status" className="text-footnote text-secondary">
          {t(isSeen === false ? "program.unread" : "program.again")}
        </p>
        <AlertDialogFooter>
          <AlertDialogCancel>{t("program.no")}</AlertDialogCancel>
          <AlertDialogAction disabled={!isSeen} onClick={() => answer(true)}>
            {t("program.yes")}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
