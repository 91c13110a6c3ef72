import { Film } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { DevicePicture, isDrawing, putOnWhite } from "#src/components/preview/device-picture.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { MediaPlaceholderGlyph } from "./glyphs.tsx";

export type PictureClient = LocalServerClient;

/**
 * The addresses at which pictures have come. A new token makes another address, and the browser would load again all that
 * it has; asked for by the old one, it takes them from its store.
 */
const lasting = new BoundedMap<string, string>(20_000);
/** When these were given up. For a while they aren't asked for again, as somebody scrolls over them. */
const broken = new BoundedMap<string, number>(2000);
const BROKEN_MS = 5 * 60_000;
const isGivenUp = (key: string) => isRecent(broken.get(key) ?? 0, BROKEN_MS);

/** A device makes one picture after the other, and says the same of one to come as of one that it can't make. */
const LATER_MS = [1500, 4000, 10_000, 20_000];

/**
 * A device may refuse a token that this computer takes for good, and a picture can't say why it didn't come. An ordinary
 * question gets a new one then. One serves all pictures that fail together.
 */
const renewals = new BoundedMap<string, Promise<unknown>>(8);
function renewToken(client: PictureClient): Promise<unknown> {
  const { deviceSn } = client;
  const asked = renewals.get(deviceSn);
  if (asked) return asked;
  const asking = client.nasFileIndexDBList({ types: [1], size: 1 }).catch(() => {});
  renewals.set(deviceSn, asking);
  setTimeout(() => renewals.delete(deviceSn), RENEWAL_MS);
  return asking;
}
const RENEWAL_MS = 5000;

export const MediaDefaultCover = () => (
  <span className="grid size-full place-items-center text-rest">
    <MediaPlaceholderGlyph className="w-2/5 max-w-12 opacity-40" />
  </span>
);

/** A film may have no picture at all, such as one of a meeting. Its name tells what it is. */
const FilmCover = ({ name }: { name: string }) => (
  <span className="flex size-full flex-col items-center justify-center gap-1.5 bg-fill-hover px-2 text-rest">
    <Film aria-hidden className="size-6 shrink-0" strokeWidth={1.5} />
    <span dir="auto" className="line-clamp-2 max-w-full text-center text-caption wrap-anywhere text-secondary">
      {name}
    </span>
  </span>
);

/** A picture that has left the page would go on loading, and hold up those that are looked at. */
const endOnLeave = (element: HTMLImageElement) => () => element.removeAttribute("src");

type TilePictureProps = {
  client: PictureClient;
  item: MediaItem;
  size: number;
  /** Only what the browser has anyway: the picture flies by. */
  waits?: boolean | undefined;
  /** Stands in its place as long as there is none. */
  cover?: ReactNode;
};

/** A small picture of a device's photo or film. */
export function TilePicture({ client, item, size, waits = false, ...props }: TilePictureProps) {
  const key = `${client.deviceSn} ${size} ${item.path} ${item.updated_at}`;
  const [tried, setTried] = useState({ key, address: "", attempt: 0 });
  const [isBroken, setBroken] = useState(() => isGivenUp(key));
  const [isToCome, setToCome] = useState(false);
  const later = useRef<ReturnType<typeof setTimeout>>(undefined);
  const known = lasting.get(key);
  // Found anew at each look, as nothing else tells that there is a token.
  const [fresh] = useState(() => addressOf(client, item, size));
  const address = tried.address || known || (waits ? "" : fresh);

  const isThere = useIsThere();
  useEffect(() => () => clearTimeout(later.current), []);

  const isFilm = item.file_type === FileType.Video;
  const cover = props.cover ?? (isFilm ? <FilmCover name={item.filename} /> : <MediaDefaultCover />);
  // What lies in the bin has no place at which it could be asked for.
  if (isBroken || isToCome || (!item.thumbnail_url && !item.path.startsWith("/"))) return cover;
  if (!address) return null;
  const fail = () => {
    lasting.delete(key);
    const again = async () => {
      await renewToken(client);
      if (!isThere()) return;
      const next = addressOf(client, item, size);
      const delay = next === address ? LATER_MS[tried.attempt] : 0;
      if (delay === undefined || tried.attempt >= LATER_MS.length) {
        broken.set(key, Date.now());
        setBroken(true);
        return;
      }
      setToCome(delay > 0);
      later.current = setTimeout(() => {
        setTried({ key, address: next, attempt: tried.attempt + 1 });
        setToCome(false);
      }, delay);
    };
    void again();
  };
  if (isDrawing(address))
    return (
      <DevicePicture client={client} src={address} loading="lazy" className="size-full object-cover" onError={fail} />
    );
  return (
    <img
      ref={endOnLeave}
      alt=""
      src={address}
      decoding="async"
      draggable={false}
      // What was there before comes back without a sign.
      className={`size-full object-cover ${known ? "" : "opacity-0 transition-opacity"}`}
      onLoad={(event) => {
        lasting.set(key, address);
        putOnWhite(event);
        event.currentTarget.classList.remove("opacity-0");
      }}
      onError={(event) => event.currentTarget.getAttribute("src") && fail()}
    />
  );
}

const addressOf = (client: PictureClient, { path, thumbnail_url, updated_at }: MediaItem, size: number): string =>
  thumbnail_url ? client.resolveMediaThumbnailUrl(thumbnail_url) : client.getThumbnailUrl(path, size, updated_at);
