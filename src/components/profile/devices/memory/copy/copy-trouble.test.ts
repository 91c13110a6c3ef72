import { expect, test } from "vitest";
import { normalizeSyncResult } from "#shared/memory/sync.ts";
import { copyTrouble } from "./copy-trouble.ts";

test("each failure has words that say what helps", () => {
  const words = (error: string) => copyTrouble(normalizeSyncResult({ ok: false, error }, 1));
  expect(copyTrouble(normalizeSyncResult({ ok: true }, 1))).toBeUndefined();
  expect(words("sync-cancelled")).toBeUndefined();
  expect(words("HTTP 507")).toBe("full");
  expect(words("HTTP 423")).toBe("refused");
  expect(words("HTTP 500")).toBe("other");
  expect(words("dav-disabled-by-user")).toBe("stopped");
  expect(words("dav-credential-limit")).toBe("refused");
  expect(words("dav-credential-timeout")).toBe("unreachable");
  expect(words("export-failed")).toBe("local");
  expect(words("/home/ann/secret")).toBe("other");
});
