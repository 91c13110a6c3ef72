import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { publicAsset } from "#src/utils/public-asset.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { officeModelSizes } from "../domain/model-sizes.ts";
import { furnitureRow } from "./furniture-row.ts";
import { ArtStage } from "./art-stage.ts";

const people = [
  "humanoid-model-1",
  "humanoid-model-2",
  "humanoid-model-3",
  "humanoid-model-4",
  "humanoid-model-5",
].concat(
  ["adventurer", "beach", "casual", "casual2", "farmer", "punk", "suit", "swat", "worker"].map(
    (name) => `modular-${name}`,
  ),
  "zombie",
);
const shelves = {
  furniture: Object.keys(officeModelSizes).filter((path) => path.startsWith("furniture")),
  outside: Object.keys(officeModelSizes).filter((path) => !path.startsWith("furniture")),
  people,
  animals: ["cat", "animals/shiba-inu"],
  /** What has no model, and the tables that are laid. */
  drawn: [],
};

/** All models of the office in rows, by day and at night, turned by hand; people and animals with their clips. */
export function OfficeArt() {
  const canvas = useRef<HTMLCanvasElement>(null);
  const stage = useRef<ArtStage>(null);
  const [shelf, setShelf] = useState<keyof typeof shelves>("furniture");
  const [hour, setHour] = useState(10);
  const [clips, setClips] = useState<string[]>([]);
  const [clip, setClip] = useState("");
  const [isStill, setStill] = useState(false);
  const [share, setShare] = useState<number>();
  const [who, setWho] = useState("");
  const [areNamesShown, setNamesShown] = useState(false);
  useEffect(() => {
    const made = new ArtStage(canvas.current!, (path) => publicAsset(`models/agent-office/${path}.glb`));
    stage.current = made;
    return () => made.end();
  }, []);
  useEffect(() => {
    const { isOver, end } = ownLife();
    const change = async () => {
      if (shelf === "drawn") await stage.current!.showPieces(furnitureRow());
      const names = shelf === "drawn" ? [] : await stage.current!.show(shelves[shelf], shelf === "people");
      if (isOver()) return;
      setClips(names);
      setClip((last) => (names.includes(last) ? last : (names[0] ?? "")));
    };
    void change();
    return end;
  }, [shelf]);
  useEffect(() => stage.current?.setHour(hour), [hour]);
  // Also when others stand there, who know the same clip.
  useEffect(() => {
    if (clips.includes(clip)) stage.current?.play({ clip, isStill, share, who });
  }, [clip, clips, isStill, share, who]);
  return (
    <div className="relative h-dvh bg-background">
      <canvas ref={canvas} className="size-full outline-none" />
      {areNamesShown && (
        <pre className="absolute bottom-3 left-3 text-xs text-muted-foreground">
          {(shelf === "drawn" ? furnitureRow().map(({ id }) => id) : shelves[shelf]).join("\n")}
        </pre>
      )}
      <div className="absolute top-3 left-3 flex flex-wrap items-center gap-2">
        {(Object.keys(shelves) as (keyof typeof shelves)[]).map((name) => (
          <Button key={name} variant={name === shelf ? "default" : "outline"} size="sm" onClick={() => setShelf(name)}>
            {name}
          </Button>
        ))}
        {[10, 18.8, 22].map((at) => (
          <Button key={at} variant={at === hour ? "default" : "outline"} size="sm" onClick={() => setHour(at)}>
            {at}
          </Button>
        ))}
        <Button variant="outline" size="sm" onClick={() => setNamesShown(!areNamesShown)}>
          names
        </Button>
        {clips.length > 0 && (
          <select
            value={clip}
            aria-label="clip"
            onChange={(event) => setClip(event.target.value)}
            className="h-8 rounded-md border bg-background px-2"
          >
            {clips.map((name) => (
              <option key={name}>{name}</option>
            ))}
          </select>
        )}
        {shelf === "people" && (
          <>
            <select
              value={who}
              aria-label="who"
              onChange={(event) => setWho(event.target.value)}
              className="h-8 rounded-md border bg-background px-2"
            >
              <option value="">all</option>
              {people.map((name) => (
                <option key={name}>{name}</option>
              ))}
            </select>
            <Button variant={isStill ? "default" : "outline"} size="sm" onClick={() => setStill(!isStill)}>
              less motion
            </Button>
            <Button variant="outline" size="sm" onClick={() => setShare(share === undefined ? 0 : undefined)}>
              {share === undefined ? "by hand" : "by itself"}
            </Button>
            {share !== undefined && (
              <input
                type="range"
                aria-label="share"
                min={0}
                max={1}
                step={0.01}
                value={share}
                onChange={(event) => setShare(event.target.valueAsNumber)}
              />
            )}
          </>
        )}
      </div>
    </div>
  );
}
