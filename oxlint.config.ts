import { defineConfig, type OxlintOverride } from "oxlint";
import { type Ban, rooms } from "./tools/rooms.ts";

const patternOf = (ban: Ban) =>
  "regex" in ban ? { regex: ban.regex, message: ban.message } : { group: ban.group, message: ban.message };

/** These can't rest while nobody looks, or are too quick for the clocks of the page. */
const ownClocks = [
  "src/{services/page/again,utils/clock}.ts",
  // Sound and recording.
  "src/{meeting-recording-widget,services/meetings/capture,stores/meetings/recorder}/**",
  "src/components/workspace/meeting/{playback,recording}/**",
  // Drawing and films.
  "src/components/workspace/community/agent-office/**",
  "src/components/workspace/chat/{dev,motion}/**",
  "src/components/profile/connectors/at-home/live-view.tsx",
  // The ways to the device, and backups.
  "src/services/chat/stream-liveness.ts",
  "src/stores/agent-context/start.ts",
];

export default defineConfig({
  plugins: ["typescript", "unicorn", "oxc", "import", "react", "promise", "jsx-a11y"],
  categories: { correctness: "error", suspicious: "error" },
  options: { typeAware: true },
  ignorePatterns: ["out/**", "node_modules/**"],
  rules: {
    "import/no-cycle": "error",
    "import/no-unassigned-import": "off",
    "import/no-named-as-default-member": "off",
    "react/react-in-jsx-scope": "off",
    "react/rules-of-hooks": "error",
    "react/exhaustive-deps": "error",
    "typescript/no-floating-promises": "error",
    "typescript/no-misused-promises": "error",
    "typescript/switch-exhaustiveness-check": ["error", { considerDefaultExhaustiveForUnions: true }],
    "typescript/no-explicit-any": "error",
    "typescript/no-unsafe-type-assertion": "off",
    // An effect returns its end only when it began something.
    "typescript/consistent-return": "off",
    // The kit draws dialogs, menus and separators that the elements of the same name can't.
    "jsx-a11y/prefer-tag-over-role": "off",
    "no-shadow": "off",
    "no-await-in-loop": "off",
    "no-underscore-dangle": "off",
    "unicorn/no-array-sort": "off",
    "unicorn/consistent-function-scoping": "off",
  },
  overrides: [
    ...rooms.map(({ files, never }): OxlintOverride => ({
      files,
      rules: {
        "no-restricted-imports": never.length ? ["error", { patterns: never.map(patternOf) }] : "off",
      },
    })),
    {
      files: ["src/**"],
      rules: {
        "no-restricted-globals": [
          "error",
          {
            name: "setInterval",
            message: "useLookAgain, whileSeen and again look something up; useNow and runClock tell the time.",
          },
        ],
      },
    },
    {
      files: ["**/*.test.ts", "**/*.test.tsx", ...ownClocks],
      rules: { "no-restricted-globals": "off" },
    },
    {
      // The 3D engine hands out its own materials and meshes as what they are derived from.
      files: ["src/components/workspace/community/agent-office/**"],
      rules: { "typescript/no-unsafe-class-instance-assignment": "off" },
    },
  ],
});
