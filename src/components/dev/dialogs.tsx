import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { type ConfirmOptions, useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { Section } from "./design-system/section.tsx";
import { GalleryPage } from "./gallery-page.tsx";
import { Still } from "./still.tsx";

const questions: [name: string, options: ConfirmOptions][] = [
  [
    "Plain",
    {
      title: "Restart your device?",
      description: "It is back in about two minutes.",
      confirmLabel: "Restart",
      cancelLabel: "Not now",
    },
  ],
  [
    "Deletes something",
    {
      appearance: "standard",
      status: "warning",
      tone: "destructive",
      title: "Delete 46 files?",
      description: "They stay in the recycle bin for 30 days.",
      confirmLabel: "Delete",
      cancelLabel: "Keep them",
    },
  ],
];

const dialogs = {
  small: "A text and one way on",
  form: "Asks before what was typed is lost",
  long: "Scrolls between its title and its buttons",
  busy: "Can’t be closed while it works",
};
type Shown = keyof typeof dialogs;
const contents: Record<Shown, string> = {
  small: "Your device has a new address.",
  form: "Name: Hallway",
  long: "1. What the dialog has to say goes on here. 2. What the dialog has to say goes on here. 3. And so on.",
  busy: "At work",
};

/** Every kind of dialog, opened by a press. */
export function DialogGallery() {
  const confirm = useConfirm();
  const [shown, setShown] = useState<Shown>();
  const [isBusy, setBusy] = useState(false);
  const close = () => setShown(undefined);
  const requestClose = async () => {
    if (isBusy) return;
    const isLeft =
      shown !== "form" ||
      (await confirm({
        appearance: "standard",
        status: "warning",
        tone: "destructive",
        title: "Discard what you typed?",
        description: "It isn’t saved anywhere.",
        confirmLabel: "Discard",
        cancelLabel: "Keep editing",
      }));
    if (isLeft) close();
  };
  return (
    <GalleryPage title="Dialogs">
      <Section name="Questions">
        {questions.map(([name, options]) => (
          <Row key={name} title={name}>
            <Still
              isWide
              title={options.title}
              text={options.description}
              buttons={[options.cancelLabel ?? "Cancel", options.confirmLabel ?? "OK"]}
            />
            <Button variant="outline" size="sm" onClick={() => void confirm(options)}>
              Ask
            </Button>
          </Row>
        ))}
      </Section>
      <Section name="Dialogs">
        {(Object.keys(dialogs) as Shown[]).map((name) => (
          <Row key={name} title={name}>
            <Still isWide title={dialogs[name]} text={contents[name]} buttons={["Done"]} />
            <Button variant="outline" size="sm" onClick={() => setShown(name)}>
              Open
            </Button>
          </Row>
        ))}
      </Section>
      <Modal
        open={shown !== undefined}
        onClose={() => void requestClose()}
        title={shown ? dialogs[shown] : ""}
        footer={
          <Button size="dialog" busy={isBusy} onClick={close}>
            Done
          </Button>
        }
      >
        {shown === "form" && (
          <Field label="Name" note="Everyone in the house sees it">
            {(control) => <Input {...control} defaultValue="Hallway" />}
          </Field>
        )}
        {shown === "busy" && <Switch checked={isBusy} onCheckedChange={setBusy} ariaLabel="At work" />}
        {shown === "small" && contents.small}
        {shown === "long" &&
          Array.from({ length: 40 }, (_, at) => <p key={at}>{at + 1}. What the dialog has to say goes on here.</p>)}
      </Modal>
    </GalleryPage>
  );
}

const Row = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-3">
    <span className="min-w-32 flex-1 first-letter:uppercase">{title}</span>
    {children}
  </div>
);
