import { expect, test } from "vitest";
import { looksLikeCode } from "./said-text.tsx";

test.each([
  [true, "function a() {\n  const b = 1;\n  return b;\n}"],
  [true, "2026-01-01 10:00:00 start\n2026-01-01 10:00:01 open\n2026-01-01 10:00:02 fail\n2026-01-01 10:00:03 end"],
  [false, "Dear all,\n\nthe boiler is broken.\nPlease come by, if you can.\n\nThanks\nRobin"],
  [false, "- milk\n- bread\n- eggs\n- two apples"],
  [false, "const a = 1;"],
  [true, "SELECT name,\n  city\nFROM people\nWHERE age > 30 AND city = 'Rome';"],
  [true, "services:\n  web:\n    image: nginx\n    restart: always"],
  [false, "Coming on Sunday:\nAnna (vegan)\nBen (no nuts)\nCarla (two children)\nDario (late)"],
  [
    false,
    "Rough winds do shake the buds of May,\nAnd summer’s lease is short;\nSometime too hot the eye shines,\nAnd often dimmed;",
  ],
  [false, "For the trip\n  - socks\n  - two shirts\n  - Mia’s boots"],
])("whether it is code (%s): %j", (isCode, text) => {
  expect(looksLikeCode(text)).toBe(isCode);
});
