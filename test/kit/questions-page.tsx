import { useState } from "react";
import { createRoot } from "react-dom/client";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import "#src/styles.css";

/** Rows that go once they have been asked about, and a dialog that follows from an answer. */
function Rows() {
  const [rows, setRows] = useState(["first", "second", "third"]);
  const [asked, setAsked] = useState("");
  const [isOpen, setOpen] = useState(false);
  const [isNext, setNext] = useState(false);
  const ask = (row: string) => {
    setAsked(row);
    setOpen(true);
  };
  return (
    <main className="flex flex-col items-start gap-4 bg-canvas p-6">
      <section>
        {rows.map((row) => (
          <Button key={row} onClick={() => ask(row)}>
            {row}
          </Button>
        ))}
      </section>
      <AlertDialog open={isOpen} onOpenChange={setOpen}>
        <AlertDialogContent aria-describedby={undefined}>
          <AlertDialogTitle>Delete it?</AlertDialogTitle>
          <AlertDialogCancel>No</AlertDialogCancel>
          <AlertDialogAction onClick={() => setTimeout(() => setRows(rows.filter((row) => row !== asked)))}>
            Yes
          </AlertDialogAction>
          <AlertDialogAction onClick={() => setTimeout(() => setNext(true))}>Why</AlertDialogAction>
        </AlertDialogContent>
      </AlertDialog>
      <Modal open={isNext} onClose={() => setNext(false)} title="Because">
        <input aria-label="answer" />
      </Modal>
    </main>
  );
}

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <Rows />
  </KitProvider>,
);
