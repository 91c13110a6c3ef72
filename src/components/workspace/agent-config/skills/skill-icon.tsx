import { useState } from "react";
import { resolveSkillIcon, SKILL_ICONS, type SkillLook } from "./skill-icons.ts";

/** The picture of a skill, or the icon that fits it. */
export function SkillIcon({ coverUrl, ...look }: SkillLook & { coverUrl?: string | undefined }) {
  const [failed, setFailed] = useState<string>();
  const Icon = SKILL_ICONS[resolveSkillIcon(look)];
  return (
    <span
      aria-hidden
      className="grid size-10 shrink-0 place-items-center overflow-hidden rounded-control bg-fill text-secondary"
    >
      {coverUrl && coverUrl !== failed ? (
        <img
          src={coverUrl}
          alt=""
          loading="lazy"
          decoding="async"
          className="size-full object-cover"
          onError={() => setFailed(coverUrl)}
        />
      ) : (
        <Icon className="size-5" strokeWidth={1.75} />
      )}
    </span>
  );
}
