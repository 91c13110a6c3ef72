import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { customConnectionToForm } from "#src/services/connectors/custom/form.ts";
import { readCustomConnection } from "#src/services/connectors/custom/records.ts";
import { settingsPlace } from "#src/stores/connectors/custom/receipts.ts";
import { useConnectionForm } from "./use-connection-form.ts";

test("a login that was typed outlasts a newer description of the API, and still has to be saved", () => {
  const stored = (name: string) =>
    readCustomConnection({ id: "c1", kind: "custom_api", name, auth_kind: "bearer", secret_configured: true })!;
  const saved = stored("Weather");
  const place = settingsPlace("custom_api", undefined);
  const { result } = renderHook(
    () => useConnectionForm({ initial: customConnectionToForm(saved), saved, place, onSaved: () => {} }),
    { wrapper: KitProvider },
  );
  act(() => result.current.onChange("name", "Weather 2"));
  act(() => result.current.reset(stored("Weather 2")));
  expect([result.current.form.name, result.current.isChanged]).toEqual(["Weather 2", false]);
  act(() => result.current.onChange("secret", "new token"));
  act(() => result.current.reset(stored("Weather 3")));
  expect([result.current.form.name, result.current.form.secret, result.current.isChanged]).toEqual([
    "Weather 3",
    "new token",
    true,
  ]);
});
