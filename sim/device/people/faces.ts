/** Left, top, right and bottom, as parts of width and height. */
export type Box = readonly [number, number, number, number];

export type Seed = { id: number; type: "human" | "pet"; name: string; relationship?: string; hidden?: true };

/** Whom a device has found in its pictures by itself, and what the user has told about them. */
export const SEEDS: readonly Seed[] = [
  { id: 1, type: "human", name: "Mia", relationship: "daughter" },
  { id: 2, type: "human", name: "Ines", relationship: "partner" },
  { id: 3, type: "human", name: "Robin", relationship: "self" },
  { id: 4, type: "human", name: "Grandma Ruth", relationship: "grandmother" },
  { id: 5, type: "human", name: "Theo" },
  { id: 6, type: "human", name: "" },
  { id: 7, type: "human", name: "Otto", hidden: true },
  { id: 21, type: "pet", name: "Pepper" },
  { id: 22, type: "pet", name: "Momo" },
  { id: 23, type: "pet", name: "" },
];

const [MIA, INES, ROBIN, RUTH, THEO, STRANGER, OTTO, PEPPER, MOMO, TIGER] = SEEDS.map(({ id }) => id);

/** Who is where in each scene. */
export const FACES: Readonly<Record<string, readonly (readonly [number | undefined, Box])[]>> = {
  "ruth-cake": [
    [RUTH, [0.34, 0.18, 0.66, 0.66]],
    [INES, [0.64, 0.3, 0.92, 0.72]],
    [OTTO, [0.07, 0.25, 0.33, 0.72]],
  ],
  "ruth-dog": [
    [RUTH, [0.2, 0.2, 0.55, 0.7]],
    [PEPPER, [0.58, 0.48, 0.98, 0.97]],
  ],
  "ruth-hat": [[RUTH, [0.25, 0.26, 0.75, 0.77]]],
  "mia-meadow": [[MIA, [0.22, 0.28, 0.78, 0.78]]],
  selfie: [
    [MIA, [0.14, 0.4, 0.52, 0.95]],
    [ROBIN, [0.46, 0.12, 0.86, 0.8]],
  ],
  "theo-kite": [[THEO, [0.1, 0.22, 0.66, 0.78]]],
  "ines-lake": [[INES, [0.24, 0.22, 0.8, 0.76]]],
  "jun-market": [[STRANGER, [0.27, 0.27, 0.73, 0.74]]],
  "dog-jetty": [[PEPPER, [0.07, 0.13, 0.94, 0.74]]],
  "cat-sill": [[MOMO, [0.28, 0.12, 0.74, 0.7]]],
  cat: [[TIGER, [0.2, 0.38, 0.48, 0.78]]],
};

/** Of whom the device also knows the voice, from meetings. */
export const VOICES = [
  { id: 1, name: "Grandma Ruth", meeting_count: 7, snippet_count: 31, face: RUTH },
  { id: 2, name: "Theo", meeting_count: 3, snippet_count: 12 },
  { id: 3, name: "Ines V.", meeting_count: 12, snippet_count: 64 },
];
