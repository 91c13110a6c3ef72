import { HardDrive, Monitor, Search } from "lucide-react";
import { type ClipboardEvent, type DragEvent, useEffect, useRef, useState } from "react";
import { openChatFilePicker } from "#src/components/workspace/chat/composer/file-picker.ts";
import { FileTooLargeError } from "#src/components/preview/kinds/whole-file/file-errors.ts";
import { readWholeFile } from "#src/components/preview/kinds/whole-file/read-whole-file.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { PhotoPicker } from "#src/components/workspace/photos/index.ts";
import { FilePicker } from "#src/components/workspace/picker/file-picker.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { type Framing, MAX_AVATAR_PIXELS, normalizeAvatar, squareOf, wholePicture } from "#src/utils/avatar/crop.ts";
import {
  AvatarNormalizationError,
  type AvatarProblem,
  isPictureName,
  loadAvatarCropBlob,
  MAX_AVATAR_INPUT_BYTES,
  type PictureSource,
} from "#src/utils/avatar/load-picture.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import { CropView } from "./crop-view.tsx";

type AvatarDialogProps = {
  open: boolean;
  title: string;
  /** People are round. */
  round?: boolean;
  /** Takes the square; answers what to tell the user when that failed. */
  onSave: (avatar: File) => Promise<string | undefined>;
  onClose: () => void;
};

const COPY_PIXELS = 1440;

type Picture = { address: string; image: HTMLImageElement; framing: Framing };

/** A picture for a person or an agent: from this computer, from the device, or dropped and pasted here. */
export function AvatarDialog(props: AvatarDialogProps) {
  // What one opening has chosen isn't there at the next.
  const [opening, setOpening] = useState({ open: props.open, number: 0 });
  if (opening.open !== props.open) setOpening({ open: props.open, number: opening.number + Number(props.open) });
  return <Chooser key={opening.number} {...props} />;
}

function Chooser({ open, title, round = false, onSave, onClose }: AvatarDialogProps) {
  const { t } = useTranslation("profile");
  const client = useStandingLocalServerClient();
  const [atDevice, setAtDevice] = useState<"photos" | "names">();
  const [picture, setPicture] = useState<Picture>();
  const [busy, setBusy] = useState<"loading" | "saving">();
  const [problem, setProblem] = useState("");
  const loading = useRef<AbortController>(undefined);
  useEffect(() => () => loading.current?.abort(), []);
  const address = picture?.address;
  useEffect(() => (address ? () => URL.revokeObjectURL(address) : undefined), [address]);

  /** The last choice counts. */
  const take = async (find: (signal: AbortSignal) => Promise<PictureSource>) => {
    loading.current?.abort();
    const { signal } = (loading.current = new AbortController());
    setAtDevice(undefined);
    setBusy("loading");
    setProblem("");
    try {
      const blob = await loadAvatarCropBlob(await find(signal), { signal });
      const next = await openPicture(blob);
      if (signal.aborted) URL.revokeObjectURL(next.address);
      else setPicture(next);
    } catch (error) {
      if (!signal.aborted) setProblem(t(`avatar.errors.${problemOf(error)}`));
    }
    if (!signal.aborted) setBusy(undefined);
  };
  const takeFrom = (data: DataTransfer) => {
    const given = data.files[0] ?? data.getData("text/uri-list").split(/\r?\n/)[0];
    if (given) void take(async () => given);
  };
  const takeFromDevice = (path: string) => {
    if (!client) return;
    void take(async (signal) => {
      const name = pathName(path);
      // Of what is too large here, or of a kind that browsers don't draw, the device has a copy.
      const copy = () => client.getPictureCopy(path, COPY_PIXELS, signal);
      if (!isPictureName(name)) return copy();
      try {
        return new File([await readWholeFile(client, path, { most: MAX_AVATAR_INPUT_BYTES, signal })], name);
      } catch (error) {
        if (error instanceof FileTooLargeError) return copy();
        throw error;
      }
    });
  };
  const save = async () => {
    if (!picture || busy) return;
    setBusy("saving");
    setProblem("");
    try {
      const { image, framing } = picture;
      const measures = { width: image.naturalWidth, height: image.naturalHeight };
      const failure = await onSave(await normalizeAvatar(image, squareOf(framing, measures)));
      if (failure === undefined) return onClose();
      setProblem(failure);
    } catch (error) {
      setProblem(t(`avatar.errors.${problemOf(error)}`));
    }
    setBusy(undefined);
  };

  if (atDevice === "names" && client) {
    return (
      <Modal open={open} onClose={onClose} appearance="legacy" closable={false} width="max-w-160" ariaLabel={title}>
        <div className="h-[min(640px,80vh)]">
          <FilePicker
            client={client}
            currentAgentId={null}
            title={t("avatar.fromDevice")}
            kind="image"
            single
            onAdd={([path]) => path && takeFromDevice(path)}
            onClose={() => setAtDevice(undefined)}
          />
        </div>
      </Modal>
    );
  }
  if (atDevice && client && open) {
    return (
      <PhotoPicker
        client={client}
        title={t("avatar.fromDevice")}
        footer={
          // Those that agents have made aren't in the library.
          <Button variant="ghost" onClick={() => setAtDevice("names")}>
            <Search />
            {t("avatar.byName")}
          </Button>
        }
        onPick={({ path }) => takeFromDevice(path)}
        onClose={() => setAtDevice(undefined)}
      />
    );
  }
  return (
    <Modal
      open={open}
      onClose={onClose}
      title={title}
      width="max-w-100"
      closable={busy !== "saving"}
      keyboard={busy !== "saving"}
      maskClosable={!picture}
      footer={
        picture && (
          <>
            <Button variant="outline" disabled={busy === "saving"} onClick={() => setPicture(undefined)}>
              {t("avatar.other")}
            </Button>
            <Button busy={busy === "saving"} onClick={() => void save()}>
              {t("avatar.save")}
            </Button>
          </>
        )
      }
    >
      <div
        className="grid gap-3 pt-3"
        onDragOver={(event: DragEvent) => event.preventDefault()}
        onDrop={(event: DragEvent) => {
          event.preventDefault();
          takeFrom(event.dataTransfer);
        }}
        onPaste={(event: ClipboardEvent) => takeFrom(event.clipboardData)}
      >
        {busy === "loading" ? (
          <Skeleton className="mx-auto size-70" />
        ) : picture ? (
          <CropView
            address={picture.address}
            picture={{ width: picture.image.naturalWidth, height: picture.image.naturalHeight }}
            framing={picture.framing}
            round={round}
            onChange={(framing) => setPicture({ ...picture, framing })}
          />
        ) : (
          <>
            <Button
              variant="outline"
              size="lg"
              onClick={() => openChatFilePicker(([file]) => file && void take(async () => file), "image/*,.heic,.heif")}
            >
              <Monitor />
              {t("avatar.fromComputer")}
            </Button>
            {client && (
              <Button variant="outline" size="lg" onClick={() => setAtDevice("photos")}>
                <HardDrive />
                {t("avatar.fromDevice")}
              </Button>
            )}
            <p className="text-footnote text-tertiary">{t("avatar.note")}</p>
          </>
        )}
        {problem && (
          <p role="alert" className="text-footnote text-error">
            {problem}
          </p>
        )}
      </div>
    </Modal>
  );
}

async function openPicture(blob: Blob): Promise<Picture> {
  const address = URL.createObjectURL(blob);
  const image = new Image();
  image.src = address;
  try {
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    if (width * height > MAX_AVATAR_PIXELS) throw new AvatarNormalizationError("pixels-too-large");
    // A drawing may have no size of its own.
    if (!width || !height) throw new AvatarNormalizationError("decode-failed");
    return { address, image, framing: wholePicture({ width, height }) };
  } catch (cause) {
    URL.revokeObjectURL(address);
    throw cause instanceof AvatarNormalizationError ? cause : new AvatarNormalizationError("decode-failed", { cause });
  }
}

function problemOf(error: unknown): AvatarProblem {
  if (error instanceof AvatarNormalizationError) return error.problem;
  return error instanceof FileTooLargeError ? "input-too-large" : "read-failed";
}
