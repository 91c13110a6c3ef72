import { Check } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { Radio, RadioGroup } from "#src/components/ui/radio-group.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { changeSpeaker, detachPerson, ignoreSuggestion } from "./change-speaker.ts";
import { useSpeakers } from "./speakers.tsx";
import type { MeetingSpeakerTrack } from "./tracks.ts";

const LONGEST_NAME = 50;
const SEARCH_AFTER_MS = 200;
const MOST_PEOPLE = 6;

type Person = { id: number; name: string };

/** A name that says who it is when it is pressed. */
export function SpeakerName({
  id,
  track,
  className,
  tabIndex,
}: {
  id?: string;
  track: MeetingSpeakerTrack;
  className?: string;
  tabIndex?: number;
}) {
  const { t } = useTranslation("meeting");
  const [isOpen, setOpen] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  /** Keeps what was typed; absent while nothing was. */
  const keepRef = useRef<() => void>(undefined);
  const show = (next: boolean) => (!next && keepRef.current ? keepRef.current() : setOpen(next));
  return (
    <AnchoredPopover
      open={isOpen}
      onOpenChange={show}
      label={t("speakerEditor.title", { name: track.displayName })}
      initialFocusRef={field}
      className="max-w-3/5 shrink-0"
      contentClassName="w-80 p-4"
      trigger={
        <button
          type="button"
          id={id}
          title={t("speakerEditor.open")}
          tabIndex={tabIndex}
          className={cn("max-w-full cursor-pointer truncate rounded-chip hover:underline", className)}
          onClick={() => show(!isOpen)}
        >
          {track.displayName}
        </button>
      }
    >
      <SpeakerEditor track={track} field={field} keepRef={keepRef} onDone={() => setOpen(false)} />
    </AnchoredPopover>
  );
}

/** People whose voice the device knows, and who aren't another speaker of this meeting. */
function usePeople(words: string, { suggestedPersonId, suggestedPersonName, speaker }: MeetingSpeakerTrack) {
  const client = useStandingLocalServerClient();
  const { tracks, voices } = useSpeakers();
  const [found, setFound] = useState<readonly Person[]>([]);
  useEffect(() => {
    if (!client || !voices.available) return undefined;
    const { take, end } = ownLife();
    const timer = setTimeout(() => {
      client.listVoicePeople(MOST_PEOPLE * 2, 0, words).then(
        (people) => take(people, setFound),
        (error: unknown) => console.warn("[meeting] known voices couldn't be listed:", error),
      );
    }, SEARCH_AFTER_MS);
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [client, voices.available, words]);
  if (!voices.available) return [];
  const taken = new Set(tracks.flatMap((track) => (track.speaker === speaker ? [] : (track.personId ?? []))));
  const suggested = found.find(({ id }) => id === suggestedPersonId) ?? {
    id: suggestedPersonId ?? 0,
    name: suggestedPersonName ?? "",
  };
  const first = suggested.id && searchFor(words)(suggested.name) ? [suggested] : [];
  return [...first, ...found.filter(({ id }) => id !== suggested.id)]
    .filter(({ id }) => !taken.has(id))
    .slice(0, MOST_PEOPLE);
}

type SpeakerEditorProps = {
  track: MeetingSpeakerTrack;
  field: RefObject<HTMLInputElement | null>;
  keepRef: RefObject<(() => void) | undefined>;
  onDone: () => void;
};

function SpeakerEditor({ track, field, keepRef, onDone }: SpeakerEditorProps) {
  const { t } = useTranslation("meeting");
  const client = useStandingLocalServerClient();
  const confirm = useConfirm();
  const speakers = useSpeakers();
  const { personId, personName, suggestedPersonId, suggestedPersonName, voiceStatus } = track;
  const [typed, setTyped] = useState<string>();
  const [words, setWords] = useState("");
  const [chosen, setChosen] = useState<Person>();
  const [remembers, setRemembers] = useState(false);
  const [face, setFace] = useState<Person>();
  const [busy, setBusy] = useState<"save" | "ignore" | "detach">();
  const [error, setError] = useState("");
  const people = usePeople(words, track);
  const known = personId === undefined ? undefined : { id: personId, name: personName ?? "" };
  // Whoever sounds like somebody, and has no name yet, is that person until the user says otherwise.
  const suggested = track.hasName ? undefined : people.find(({ id }) => id === suggestedPersonId);
  const person = typed === undefined ? (known ?? suggested) : chosen;
  const name = typed ?? (track.hasName ? track.displayName : (suggested?.name ?? ""));
  const setName = (text: string, one?: Person) => {
    setTyped(text);
    setChosen(one);
  };

  const run = async (what: typeof busy, work: () => Promise<string | undefined>) => {
    if (busy) return;
    setBusy(what);
    setError("");
    const failure = await work();
    setBusy(undefined);
    if (failure === undefined) onDone();
    else setError(failure);
  };
  const save = () => {
    const isTied = person !== undefined && person.id !== personId;
    const action = isTied
      ? ("attach_existing" as const)
      : remembers && !person
        ? ("create" as const)
        : ("none" as const);
    if (client && name.trim())
      void run("save", () =>
        changeSpeaker(client, speakers, track, {
          name,
          action,
          ...(isTied && { personId: person.id }),
          ...(action === "create" && { faceClusterId: face?.id }),
        }),
      );
  };
  const isOther =
    typed !== undefined && typed.trim() !== "" && (typed.trim() !== track.displayName || chosen !== undefined);
  // A click elsewhere ends it like the title's field. What couldn't be saved isn't held against the user's will.
  useEffect(() => {
    keepRef.current = isOther && client && !error ? save : undefined;
    return () => (keepRef.current = undefined);
  });
  const detach = async () => {
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("speakerEditor.detachConfirm", { speaker: track.displayName, name: personName ?? "" }),
      confirmLabel: t("speakerEditor.detach"),
      cancelLabel: t("keepRecording"),
      tone: "destructive",
    });
    if (isSure && client)
      await run("detach", async () => {
        const failure = await detachPerson(client, speakers, track);
        if (failure === undefined) notify.success(t("speakerEditor.detached"));
        return failure;
      });
  };
  return (
    // Escape takes back what was typed.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions
    <form
      className="flex flex-col gap-3"
      onKeyDown={({ key }) => {
        if (key === "Escape") keepRef.current = undefined;
      }}
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
    >
      <Input
        ref={field}
        aria-label={t("speakerEditor.name")}
        placeholder={t("speakerEditor.name")}
        maxLength={LONGEST_NAME}
        value={name}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => {
          setName(target.value);
          setWords(target.value.trim());
        }}
      />
      {people.length > 0 && (
        <RadioGroup
          ariaLabel={t("speakerEditor.people")}
          value={String(person?.id ?? "")}
          onChange={(id) => {
            const one = people.find((candidate) => String(candidate.id) === id);
            if (one) setName(one.name, one);
          }}
          className="-mx-2 gap-0"
        >
          {people.map((one) => (
            <Radio
              key={one.id}
              value={String(one.id)}
              variant="plain"
              indicator={false}
              ariaLabel={one.name}
              label={
                <CandidateRow
                  name={one.name}
                  detail={
                    one.name === suggestedPersonName && voiceStatus === "suggested" ? t("speakerEditor.soundsLike") : ""
                  }
                />
              }
              selectedAdornment={<Check size={14} className="text-accent" aria-hidden />}
              className="flex h-10 cursor-pointer items-center rounded-control px-2 hover:bg-fill aria-checked:bg-fill"
            />
          ))}
        </RadioGroup>
      )}
      {speakers.voices.available && !person && (
        <label className="flex cursor-pointer items-center gap-2 text-footnote text-secondary">
          <Checkbox checked={remembers} onCheckedChange={(checked) => setRemembers(checked === true)} />
          {t("speakerEditor.remember")}
        </label>
      )}
      {remembers && !person && <CreateLinkPersonPicker words={words} chosen={face} onChoose={setFace} />}
      {error && (
        <p role="alert" className="text-footnote text-error">
          {error}
        </p>
      )}
      <div className="flex items-center justify-between gap-2">
        {voiceStatus === "suggested" && (
          <Button
            variant="link"
            size="auto"
            className="text-footnote"
            busy={busy === "ignore"}
            onClick={() => client && void run("ignore", () => ignoreSuggestion(client, speakers, track))}
          >
            {t("speakerEditor.ignore", { name: suggestedPersonName ?? "" })}
          </Button>
        )}
        {personId !== undefined && (
          <Button
            variant="link"
            size="auto"
            className="text-footnote"
            busy={busy === "detach"}
            onClick={() => void detach()}
          >
            {t("speakerEditor.detachFrom", { name: personName ?? "" })}
          </Button>
        )}
        <Button type="submit" size="sm" className="ml-auto" busy={busy === "save"} disabled={!client || !name.trim()}>
          {t("speakerEditor.save")}
        </Button>
      </div>
    </form>
  );
}

const LINKS_FACES = "identity.voice_face_create_link.v1";

type CreateLinkPersonPickerProps = {
  words: string;
  chosen: Person | undefined;
  onChoose: (person: Person | undefined) => void;
};

/** The same person may be in the user's photos. Devices that can't tie the two don't offer it. */
function CreateLinkPersonPicker({ words, chosen, onChoose }: CreateLinkPersonPickerProps): ReactNode {
  const { t } = useTranslation("meeting");
  const client = useStandingLocalServerClient();
  const [faces, setFaces] = useState<readonly Person[]>([]);
  useEffect(() => {
    if (!client) return undefined;
    const { isOver, end } = ownLife();
    const timer = setTimeout(() => {
      client.getVoiceFaceFaceCandidatePage(words, MOST_PEOPLE).then(
        ({ people, create_capability }) => !isOver() && setFaces(create_capability === LINKS_FACES ? people : []),
        (error: unknown) => console.warn("[meeting] people of the photos couldn't be listed:", error),
      );
    }, SEARCH_AFTER_MS);
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [client, words]);
  const named = faces.filter(({ name }) => name);
  // Who is chosen stays in sight when the name is written on: they are who gets linked.
  const people = chosen && !named.some(({ id }) => id === chosen.id) ? [chosen, ...named] : named;
  if (!people.length) return null;
  return (
    <Select
      ariaLabel={t("speakerEditor.photos")}
      value={String(chosen?.id ?? "")}
      onChange={(value) => onChoose(people.find(({ id }) => String(id) === value))}
      options={[
        { value: "", label: t("speakerEditor.noPhotos") },
        ...people.map(({ id, name }) => ({ value: String(id), label: name })),
      ]}
    />
  );
}

/** Somebody whom the device knows by their voice. */
const CandidateRow = ({ name, detail }: { name: string; detail: string }) => (
  <span className="flex min-w-0 items-center gap-2.5 text-small font-normal">
    <span aria-hidden className="grid size-6 shrink-0 place-items-center rounded-full bg-fill-active text-caption">
      {Array.from(name)[0]}
    </span>
    <span className="truncate">
      {name}
      {detail && <span className="ml-2 text-caption text-tertiary">{detail}</span>}
    </span>
  </span>
);
