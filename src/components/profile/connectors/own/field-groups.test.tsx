import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { defaultCustomConnectionForm } from "#src/services/connectors/custom/form.ts";
import { FurtherFields } from "./field-groups.tsx";

test("a service that knows repeated calls by a header of its own gets that one", async () => {
  onTestFinished(cleanup);
  let kept = "";
  function Form() {
    const [form, setForm] = useState(() => defaultCustomConnectionForm("custom_api"));
    kept = form.idempotency_json;
    return (
      <FurtherFields
        form={form}
        faults={{}}
        onChange={(field, value) => setForm((now) => ({ ...now, [field]: value }))}
      />
    );
  }
  render(<Form />, { wrapper: KitProvider });
  await userEvent.click(screen.getByRole("button", { name: "More settings" }));
  await userEvent.click(screen.getByRole("checkbox", { name: "Safe to repeat" }));
  const header = screen.getByRole("textbox", { name: "Header" });
  await userEvent.type(header, "Idempotency-Key-2");
  await userEvent.click(screen.getByRole("checkbox", { name: "Make an ID when there is none" }));
  const usual = { enabled: true, argument_key: "idempotency_key", auto_generate: false };
  expect(JSON.parse(kept)).toEqual({ ...usual, header_name: "Idempotency-Key-2" });
  await userEvent.clear(header);
  expect(JSON.parse(kept)).toEqual({ ...usual, header_name: "Idempotency-Key" });
});
