import { AudioLines } from "lucide-react";
import { useState } from "react";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { IdentityLink } from "#src/stores/photos/use-identity-link.ts";
import { counted } from "#src/utils/photos/counted.ts";
import type { useVoiceLink } from "./use-voice-link.ts";
import { VoicePickerModal } from "./voice-picker-modal.tsx";

type VoiceFaceIdentityCardProps = {
  client: LocalServerClient;
  name: string;
  identity: IdentityLink;
  voice: ReturnType<typeof useVoiceLink>;
  onOpenVoicePerson?: ((id: number) => void) | undefined;
};

/** Whether somebody is also known by voice, in one line below their name. */
export function VoiceFaceIdentityCard(props: VoiceFaceIdentityCardProps) {
  const { client, name, identity, voice, onOpenVoicePerson } = props;
  const { t } = useTranslation("content");
  const [isPicking, setPicking] = useState(false);
  const { phase, supported, link, reload } = identity;

  if (!supported || phase === "loading") return <p className="h-6" />;
  const action = (label: string, act: () => void) => (
    <PlainButton
      disabled={voice.isBusy}
      className="cursor-pointer truncate font-medium text-accent hover:underline disabled:opacity-50"
      onClick={act}
    >
      {label}
    </PlainButton>
  );
  return (
    <div className="mt-1 flex h-5 items-center gap-2 text-footnote text-tertiary">
      <AudioLines aria-hidden className="size-3.5 shrink-0 text-rest" />
      {phase === "error" ? (
        <>
          <span className="truncate">{t("photoAlbum.identityLink.failed")}</span>
          {action(t("photoAlbum.identityLink.again"), () => void reload())}
        </>
      ) : link ? (
        <>
          <span className="truncate">
            {t("photoAlbum.identityLink.known", counted(link.voice_person.meeting_count))}
          </span>
          {onOpenVoicePerson &&
            action(t("photoAlbum.identityLink.show"), () => onOpenVoicePerson(link.voice_person.id))}
        </>
      ) : (
        action(t("photoAlbum.identityLink.link"), () => setPicking(true))
      )}
      {isPicking && (
        <VoicePickerModal client={client} name={name} onPick={voice.save} onClose={() => setPicking(false)} />
      )}
    </div>
  );
}
