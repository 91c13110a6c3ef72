import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { live } from "../dev/fast-motion.ts";

const played = ["billiards-table", "basketball-hoop", "dining-table-chair-set", "guitar-amp-set"];

test.each([
  { agents: 6, days: 3 },
  { agents: 30, days: 0.3 },
  { agents: 120, days: 0.04 },
])("$agents agents share the seats for $days days, whatever goes wrong, and nobody gets stuck", ({ agents, days }) => {
  expect(live({ agents, days, seed: 3, isRough: true }).faults).toEqual([]);
});

test("everything that can be done is done, favourites most, and the same day comes again on every computer", () => {
  const more = played.map((id) => `catalog:${id}`);
  const { faults, done, personalities } = live({ agents: 30, days: 0.4, seed: 1, isRough: false, more });
  expect(faults).toEqual([]);
  const all = [...done.values()].flat();
  expect([...new Set(all)].sort()).toEqual(
    ["barbell", "basketball", "billiards", "coffee", "desk", "dining", "gaming", "guitar"].concat([
      "lounge",
      "meeting",
      "phone",
      "restroom",
      "smoke",
      "treadmill",
      "workout",
    ]),
  );
  const often = [...done].map(([id, actions]) => {
    const pastimes = actions.filter((action) => action !== "desk");
    const favourite = pastimes.filter((action) => action === personalities.get(id)!.favoriteActivity).length;
    return { favourite, others: (pastimes.length - favourite) / 13 };
  });
  const sum = (of: "favourite" | "others") => often.reduce((total, one) => total + one[of], 0);
  expect(sum("favourite")).toBeGreaterThan(1.3 * sum("others"));
  const digest = createHash("sha256").update(JSON.stringify([...done]));
  expect(digest.digest("hex").slice(0, 12)).toMatchInlineSnapshot(`"db9f3a737f7d"`);
});
