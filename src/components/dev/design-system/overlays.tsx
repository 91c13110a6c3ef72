import { FileText, X } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import {
  Drawer,
  DrawerClose,
  DrawerContent,
  DrawerDescription,
  DrawerHeader,
  DrawerTitle,
} from "#src/components/ui/drawer.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { NonmodalFloater } from "#src/components/ui/nonmodal-floater.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { PersistentDrawer } from "#src/components/ui/persistent-drawer.tsx";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Line, Section } from "./section.tsx";

type Words = { words: SampleTexts };
type Overlay = "dialog" | "right" | "bottom" | "persistent" | "viewer" | "floater";

export function Overlays({ words }: Words) {
  const [open, setOpen] = useState<Partial<Record<Overlay, boolean>>>({});
  const change = (overlay: Overlay) => (next: boolean) => setOpen((now) => ({ ...now, [overlay]: next }));
  const confirm = useConfirm();
  const ask = async () => {
    const yes = await confirm({
      appearance: "standard",
      status: "warning",
      title: words.deleteQuestion,
      description: words.deleteNote,
      confirmLabel: words.deleteChat,
      cancelLabel: words.keepIt,
      tone: "destructive",
    });
    if (yes) notify.success(words.deleteChat);
  };
  const shared = { words, ask };
  return (
    <Section name="Overlays">
      <Line>
        {(["dialog", "right", "bottom", "persistent", "viewer", "floater"] as const).map((overlay) => (
          <Button key={overlay} variant="outline" size="sm" onClick={() => change(overlay)(!open[overlay])}>
            {overlay}
          </Button>
        ))}
        <Button variant="outline" size="sm" onClick={() => void ask()}>
          confirm
        </Button>
      </Line>
      <DeviceDialog {...shared} open={open.dialog ?? false} onClose={() => change("dialog")(false)} />
      <Drawer open={open.right ?? false} onOpenChange={change("right")} direction="right">
        <DrawerContent>
          <Files {...shared} />
        </DrawerContent>
      </Drawer>
      <Drawer open={open.bottom ?? false} onOpenChange={change("bottom")}>
        <DrawerContent>
          <Files {...shared} />
        </DrawerContent>
      </Drawer>
      <PersistentDrawer open={open.persistent ?? false} onOpenChange={change("persistent")} label={words.files}>
        <div className="p-5">
          <Input defaultValue={words.hallway} aria-label={words.deviceName} />
        </div>
      </PersistentDrawer>
      <ViewerOverlay open={open.viewer ?? false} onClose={() => change("viewer")(false)} ariaLabel={words.file}>
        <div className="flex h-14 items-center gap-2 border-b border-line px-4">
          <Button variant="ghost" size="toolbar-icon" aria-label={words.cancel} onClick={() => change("viewer")(false)}>
            <X />
          </Button>
          <span className="font-medium">{words.file}</span>
        </div>
      </ViewerOverlay>
      <NonmodalFloater
        open={open.floater ?? false}
        role="status"
        contentClassName="rounded-card bg-elevated p-4 shadow-float"
      >
        {words.uploading}
      </NonmodalFloater>
    </Section>
  );
}

type Shared = Words & { ask: () => Promise<void> };

const DeviceDialog = ({ words, ask, open, onClose }: Shared & { open: boolean; onClose: () => void }) => (
  <Modal
    open={open}
    onClose={onClose}
    title={words.deviceName}
    footer={
      <>
        <Button variant="outline" size="dialog" onClick={() => void ask()}>
          {words.remove}
        </Button>
        <Button size="dialog" onClick={onClose}>
          {words.save}
        </Button>
      </>
    }
  >
    {words.deleteNote}
    <Field label={words.deviceName} note={words.nameNote} className="mt-5 text-primary">
      {(control) => <Input {...control} defaultValue={words.hallway} />}
    </Field>
  </Modal>
);

const Files = ({ words, ask }: Shared) => (
  <>
    <DrawerHeader className="flex-row items-center gap-2 pr-3">
      <DrawerTitle>{words.files}</DrawerTitle>
      <DrawerDescription className="flex-1 text-tertiary">5</DrawerDescription>
      <DrawerClose asChild>
        <Button variant="ghost" size="toolbar-icon" aria-label={words.cancel}>
          <X />
        </Button>
      </DrawerClose>
    </DrawerHeader>
    <ul className="min-h-0 overflow-y-auto px-2 pb-5">
      {Array.from({ length: 12 }, (_, row) => (
        <li key={row}>
          <button
            type="button"
            className="flex min-h-13 w-full cursor-pointer items-center gap-3 rounded-[10px] px-3 py-1.5 text-left -outline-offset-3 hover:bg-fill"
            onClick={() => void ask()}
          >
            <FileText className="shrink-0 text-tertiary" />
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium">{words.file}</span>
              <span className="block truncate text-caption text-tertiary">{words.fileNote}</span>
            </span>
            <time className="text-caption text-tertiary tabular-nums">21:02</time>
          </button>
        </li>
      ))}
    </ul>
  </>
);

export const Notices = ({ words }: Words) => {
  const notices: Record<string, () => void> = {
    success: () => notify.success(words.saved, { action: { label: words.open, onClick: () => {} } }),
    error: () => notify.error(words.unreachable, { description: words.tryingAgain }),
    warning: () => notify.warning(words.dueSoon),
    loading: () => notify.loading(words.uploading, { id: "upload" }),
    loaded: () => notify.success(words.saved, { id: "upload" }),
    right: () => notify.info(words.uploading, { position: "top-right", closeButton: true, duration: Infinity }),
  };
  return (
    <Section name="Notices">
      <Line>
        {Object.entries(notices).map(([name, raise]) => (
          <Button key={name} variant="outline" size="sm" onClick={raise}>
            {name}
          </Button>
        ))}
      </Line>
    </Section>
  );
};
