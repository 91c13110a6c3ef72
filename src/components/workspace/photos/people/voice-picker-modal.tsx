import { AudioLines } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { ownLife } from "#src/utils/session/index.ts";

type Voices = Awaited<ReturnType<LocalServerClient["getVoiceFaceVoiceCandidatePage"]>>["people"];

const PAGE = 200;
/** More than these are found by their first letters. */
const AT_A_GLANCE = 5;

async function allVoices(client: Pick<LocalServerClient, "getVoiceFaceVoiceCandidatePage">): Promise<Voices> {
  const voices = new Map<number, Voices[number]>();
  for (let before = -1; voices.size > before;) {
    before = voices.size;
    const { people } = await client.getVoiceFaceVoiceCandidatePage(undefined, PAGE, before);
    for (const voice of people) voices.set(voice.id, voice);
    if (people.length < PAGE) break;
  }
  return [...voices.values()];
}

type VoicePickerModalProps = {
  client: LocalServerClient;
  /** Of the face. */
  name: string;
  onPick: (voiceId: number, name: string) => Promise<boolean>;
  onClose: () => void;
};

/** Says whose voice belongs to a face, and under which name both are known from then on. */
export function VoicePickerModal({ client, name, onPick, onClose }: VoicePickerModalProps) {
  const { t } = useTranslation("content");
  const [voices, setVoices] = useState<Voices | "failed">();
  const [attempt, setAttempt] = useState(0);
  const [picked, setPicked] = useState<Voices[number]>();
  const [typed, setTyped] = useState(name);
  const [isBusy, setBusy] = useState(false);
  const [query, setQuery] = useState("");
  const fits = searchFor(query);
  const found = Array.isArray(voices) ? voices.filter((one) => fits(one.name)) : [];
  // What another search doesn't find would be linked unseen.
  const chosen = picked && found.find(({ id }) => id === picked.id);
  useEffect(() => {
    const { take, end } = ownLife(() => attempt >= 0);
    allVoices(client).then(
      (people) => take(people, setVoices),
      () => take("failed" as const, setVoices),
    );
    return end;
  }, [client, attempt]);
  const link = async () => {
    if (!chosen || !typed.trim()) return;
    setBusy(true);
    if (await onPick(chosen.id, typed.trim())) onClose();
    else setBusy(false);
  };
  return (
    <Modal
      open
      title={t("photoAlbum.identityLink.pickTitle")}
      width="max-w-100"
      onClose={() => !isBusy && onClose()}
      footer={
        <Button size="dialog" busy={isBusy} disabled={!chosen || !typed.trim()} onClick={() => void link()}>
          {t("photoAlbum.identityLink.pickAction")}
        </Button>
      }
    >
      {Array.isArray(voices) && voices.length > AT_A_GLANCE && (
        <SearchField className="mb-3" value={query} onValueChange={setQuery} ariaLabel={t("files.search")} />
      )}
      {voices === "failed" ? (
        <DataUnavailableState availability="failed" onAction={() => setAttempt(attempt + 1)} />
      ) : voices?.length === 0 ? (
        <EmptyState icon={AudioLines} title={t("photoAlbum.identityLink.noVoices")} />
      ) : (
        <ul className="-mx-2 mb-4 max-h-60 min-h-20 overflow-y-auto">
          {query.trim() && !found.length && (
            <li className="px-2 py-3 text-tertiary">{t("photoAlbum.identityLink.noVoiceFound")}</li>
          )}
          {found.map((voice) => {
            const isTaken = voice.linked_face_cluster_id !== undefined;
            return (
              <li key={voice.id}>
                <button
                  type="button"
                  aria-pressed={chosen?.id === voice.id}
                  disabled={isTaken || isBusy}
                  className="flex h-11 w-full cursor-pointer items-center gap-3 rounded-control px-2 text-start hover:bg-fill disabled:cursor-not-allowed disabled:opacity-50 aria-pressed:bg-fill"
                  onClick={() => {
                    setPicked(voice);
                    // A name that was typed is the one that is wanted.
                    if (!name.trim() && (!typed.trim() || typed === picked?.name)) setTyped(voice.name);
                  }}
                >
                  <AudioLines aria-hidden className="size-4 shrink-0 text-rest" />
                  <span dir="auto" className="min-w-0 flex-1 truncate text-small font-medium">
                    {voice.name}
                  </span>
                  <span className="text-footnote text-tertiary">
                    {isTaken
                      ? t("photoAlbum.identityLink.taken")
                      : t("photoAlbum.identityLink.meetings", counted(voice.meeting_count))}
                  </span>
                </button>
              </li>
            );
          })}
        </ul>
      )}
      <Field label={t("photoAlbum.identityLink.pickName")}>
        {(control) => (
          <Input {...control} value={typed} maxLength={50} onChange={(event) => setTyped(event.target.value)} />
        )}
      </Field>
    </Modal>
  );
}
