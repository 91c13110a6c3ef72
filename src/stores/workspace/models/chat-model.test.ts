import { expect, test } from "vitest";
import { toChatModel } from "./chat-model.ts";

const proxy = "http://127.0.0.1:8080/api/v1/ai-proxy/v1";

test.each([
  [{ provider: " Cloud " }, "api-key", "cloud"],
  [{ provider: "MORVANE" }, "api-key", "cloud"],
  [{ base_url: `${proxy}/` }, "api-key", "cloud"],
  [{ base_url: `${proxy}/other` }, "api-key", undefined],
  [{ base_url: "http://evil.example/http://127.0.0.1:1/api/v1/ai-proxy/v1" }, "api-key", undefined],
  [{ id: "mine" }, "api-key", "cloud"],
  [{ id: "pro", source: "custom" }, "api-key", "custom"],
  [{ provider: "ollama" }, "local", undefined],
  [{ provider: "Ollama" }, "api-key", undefined],
])("%o is a model of kind %s from %s", (row, sourceType, catalogSource) => {
  const model = toChatModel({ id: "x", name: "x-1", display_name: "X", ...row }, new Set(["mine"]));
  expect([model.name, model.sourceType, model.catalogSource]).toEqual(["X", sourceType, catalogSource]);
});
