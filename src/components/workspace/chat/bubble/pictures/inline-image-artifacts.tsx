import { useEffect, useMemo, useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { useFilePreview } from "#src/components/preview/file-preview-context.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { agentFileKey, extractInlineImageArtifactPaths } from "#src/utils/chat-text/agent-output.ts";
import { useDeviceThumbnail } from "../../../chat-content/media/use-device-thumbnail.ts";
import { PictureViewer } from "./picture-viewer.tsx";

const SMALL = 250;
const BOX = "grid size-60 place-items-center overflow-hidden rounded-card border border-line bg-fill";
const NONE: ReadonlySet<string> = new Set();
const nameOf = (path: string) => path.split("/").at(-1) || path;

type InlineImageArtifactsProps = {
  /** The text as it is stored; while it is being written, what has come so far counts. */
  content: string;
  messageId: string;
  agentId: string | undefined;
  /** Shown elsewhere already. */
  excludedPaths?: ReadonlySet<string>;
  onRenderedPathsChange?: (paths: string[]) => void;
};

/** The pictures that an agent has made and names in its reply. */
export function InlineImageArtifacts(props: InlineImageArtifactsProps) {
  const { content, messageId, agentId, excludedPaths = NONE, onRenderedPathsChange } = props;
  const client = useStandingLocalServerClient();
  const preview = useFilePreview();
  const text = useChatStore(({ streamingByMsgId }) => streamingByMsgId[messageId]) || content;
  const named = useMemo(() => extractInlineImageArtifactPaths(text, agentId), [text, agentId]);
  const [ready, setReady] = useState(NONE);
  const [shown, show] = useState<string>();
  const elsewhere = useMemo(() => new Set([...excludedPaths].map(agentFileKey)), [excludedPaths]);
  const paths = client ? named.filter((path) => !elsewhere.has(agentFileKey(path))) : [];

  const there = paths.filter((path) => ready.has(path));
  const visible = JSON.stringify(there);
  useEffect(() => onRenderedPathsChange?.(JSON.parse(visible) as string[]), [visible, onRenderedPathsChange]);

  if (!client || paths.length === 0) return null;
  const mark = (path: string, isReady: boolean) =>
    setReady((before) => new Set(isReady ? [...before, path] : [...before].filter((one) => one !== path)));
  return (
    <div className="flex flex-wrap gap-2 pl-(--column-inset) empty:hidden">
      {paths.map((path, index) => {
        const name = nameOf(path);
        const scope = `mv_artifact_scope=${encodeURIComponent(messageId)}&mv_artifact_index=${index}`;
        return (
          <DeviceArtifact
            key={`${path} ${scope}`}
            path={path}
            name={name}
            query={scope}
            onClick={() => (preview ? preview.openFilePreview(path, { filename: name }) : show(path))}
            onReady={() => mark(path, true)}
            onFailed={() => mark(path, false)}
          />
        );
      })}
      <PictureViewer
        pictures={there.map((path) => ({ name: nameOf(path), path }))}
        shown={shown !== undefined && there.includes(shown) ? there.indexOf(shown) : undefined}
        onClose={() => show(undefined)}
      />
    </div>
  );
}

type ThumbnailEvents = { onClick: () => void; onReady: () => void; onFailed: () => void };

function DeviceArtifact({ path, query, ...rest }: { path: string; query: string; name: string } & ThumbnailEvents) {
  const address = useDeviceThumbnail(useStandingLocalServerClient(), path, SMALL);
  // The room is kept, so that nothing moves when the picture comes.
  if (!address) return <span className={BOX} />;
  const src = `${address}${address.includes("?") ? "&" : "?"}${query}`;
  return <InlineArtifactThumbnail key={src} src={src} {...rest} />;
}

export function InlineArtifactThumbnail(props: { name: string; src: string } & ThumbnailEvents) {
  const { name, src, onClick, onReady, onFailed } = props;
  const [isBroken, setBroken] = useState(false);
  if (isBroken) return null;
  return (
    <button type="button" aria-label={name} title={name} className={`${BOX} cursor-zoom-in`} onClick={onClick}>
      <DevicePicture
        src={src}
        fit="contain"
        className="max-h-full max-w-full object-contain"
        onLoad={onReady}
        onError={() => {
          setBroken(true);
          onFailed();
        }}
      />
    </button>
  );
}
