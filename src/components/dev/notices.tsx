import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { APP_TOAST_DURATION_MS, notify, type NoticeOptions } from "#src/components/ui/notify.tsx";
import { GalleryPage } from "./gallery-page.tsx";
import { Still } from "./still.tsx";
import { Line, Section } from "./design-system/section.tsx";

type Kind = "success" | "info" | "warning" | "error" | "loading" | "message";
type Example = { name: string; kind: Kind; text: string; options?: NoticeOptions };

const signs: Record<Kind, ReactNode> = {
  success: <CircleCheck />,
  info: <Info />,
  warning: <TriangleAlert />,
  error: <CircleAlert />,
  loading: <LoaderCircle />,
  message: undefined,
};
const action = { label: "Undo", onClick: () => {} };
const right = { position: "top-right", closeButton: true } as const;

const groups: [name: string, examples: Example[]][] = [
  [
    "Messages",
    [
      { name: "Success", kind: "success", text: "Saved" },
      { name: "Info", kind: "info", text: "Two files were left out" },
      { name: "Warning", kind: "warning", text: "The microphone was unplugged" },
      { name: "Error", kind: "error", text: "Your device can’t be reached", options: { description: "Trying again" } },
      { name: "Plain", kind: "message", text: "Copied", options: { duration: 2500 } },
      { name: "With an action", kind: "success", text: "The chat was deleted", options: { action } },
    ],
  ],
  [
    "Notifications",
    [
      { name: "Ends by itself", kind: "info", text: "The summary is ready", options: { ...right, action } },
      { name: "Stays", kind: "warning", text: "Storage is nearly full", options: { ...right, duration: Infinity } },
      {
        name: "Long",
        kind: "error",
        text: "“Household-Energy-Bills-2024-to-2027-with-all-attachments.zip” wasn’t sent",
        options: { ...right, description: "It is larger than 2 GB. Send its parts one after the other instead." },
      },
    ],
  ],
];

const lasts = ({ position = "top-center", duration = APP_TOAST_DURATION_MS }: NoticeOptions = {}) =>
  `${position} · ${duration === Infinity ? "until it is closed" : `${duration / 1000}s`}`;

/** Every kind of notice, raised by a press. */
export function NoticeGallery() {
  const runConnection = useConnectionDemo();
  return (
    <GalleryPage title="Notices">
      {groups.map(([name, examples]) => (
        <Section key={name} name={name}>
          {examples.map(({ name: example, kind, text, options }) => (
            <Row
              key={example}
              name={example}
              note={lasts(options)}
              still={
                <Still
                  icon={signs[kind]}
                  title={text}
                  text={options?.description}
                  buttons={options?.action ? [options.action.label] : []}
                  isWide={options?.position === "top-right"}
                />
              }
              onRaise={() => notify[kind](text, options)}
            />
          ))}
        </Section>
      ))}
      <Section name="In steps">
        <Row
          name="Connecting"
          note="top-right · one notice: looking, connecting, connected"
          still={<Still isWide icon={signs.loading} title="Looking for your device" text="In this network" />}
          onRaise={runConnection}
        />
      </Section>
    </GalleryPage>
  );
}

type RowProps = { name: string; note: string; still: ReactNode; onRaise: () => void };

const Row = ({ name, note, still, onRaise }: RowProps) => (
  <Line className="justify-between">
    <span className="min-w-0 flex-1">
      <span className="block">{name}</span>
      <span className="block text-caption text-tertiary">{note}</span>
    </span>
    {still}
    <Button variant="outline" size="sm" onClick={onRaise}>
      Show
    </Button>
  </Line>
);

/** Three steps in one notice. Who starts it again begins at the first. */
function useConnectionDemo(): () => void {
  const timers = useRef<ReturnType<typeof setTimeout>[]>([]);
  useEffect(() => () => timers.current.forEach(clearTimeout), []);
  return () => {
    timers.current.forEach(clearTimeout);
    const id = "gallery-connection";
    const step = { id, position: "top-right", duration: Infinity } as const;
    notify.loading("Looking for your device", { ...step, description: "In this network" });
    timers.current = [
      setTimeout(() => notify.loading("Connecting through the cloud", { ...step, description: "relay.example" }), 1200),
      setTimeout(() => notify.success("Connected", { ...step, description: undefined, duration: 3000 }), 2400),
    ];
  };
}
