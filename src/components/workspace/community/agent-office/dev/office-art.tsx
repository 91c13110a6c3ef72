import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { publicAsset } from "#src/utils/public-asset.ts";
import { officeModelSizes } from "../domain/model-sizes.ts";
import { showArt, type ArtStage } from "./art-stage.ts";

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
};

/** All models of the office in rows, by day and at night, turned by hand; people and animals with their clips. */
export function OfficeArt() {
  const canvas = useRef<HTMLCanvasElement>(null);
  const stage = useRef<ArtStage>(null);
  const [shelf, setShelf] = useState<keyof typeof shelves>("furniture");
  const [hour, setHour] = useState(10);
  const [clips, setClips] = useState<string[]>([]);
  const [clip, setClip] = useState("");
  const [areNamesShown, setNamesShown] = useState(false);
  useEffect(() => {
    const made = showArt(canvas.current!, {
      models: shelves[shelf],
      hour,
      address: (path) => publicAsset(`models/agent-office/${path}.glb`),
    });
    stage.current = made;
    const listClips = async () => {
      const names = await made.clips;
      if (stage.current !== made) return;
      setClips(names);
      setClip(names[0] ?? "");
    };
    void listClips();
    return () => made.end();
  }, [shelf, hour]);
  useEffect(() => void stage.current?.play(clip), [clip]);
  return (
    <div className="relative h-dvh bg-background">
      <canvas ref={canvas} className="size-full outline-none" />
      {areNamesShown && (
        <pre className="absolute bottom-3 left-3 text-xs text-muted-foreground">{shelves[shelf].join("\n")}</pre>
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
            onChange={(event) => setClip(event.target.value)}
            className="h-8 rounded-md border bg-background px-2"
          >
            {clips.map((name) => (
              <option key={name}>{name}</option>
            ))}
          </select>
        )}
      </div>
    </div>
  );
}
