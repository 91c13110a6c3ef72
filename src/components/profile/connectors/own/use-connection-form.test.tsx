import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { customConnectionToForm, defaultCustomConnectionForm } from "#src/services/connectors/custom/form.ts";
import { canReuseSavedDeviceCredentials } from "#src/services/connectors/custom/payload.ts";
import { type CustomConnection, readCustomConnection } from "#src/services/connectors/custom/records.ts";
import { settingsPlace } from "#src/stores/connectors/custom/receipts.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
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

test("what is read in fills the form around the name that the user has given", () => {
  const initial = defaultCustomConnectionForm("custom_api");
  const place = settingsPlace("custom_api", undefined);
  const { result } = renderHook(() => useConnectionForm({ initial, saved: undefined, place, onSaved: () => {} }), {
    wrapper: KitProvider,
  });
  const readIn = (name: string) => {
    const { fill: bring } = result.current;
    act(() => bring({ ...initial, name, base_url: `https://${name}` }));
    return [result.current.form.name, result.current.form.base_url];
  };
  expect(readIn("a.example")).toEqual(["a.example", "https://a.example"]);
  act(() => result.current.onChange("name", "Garden"));
  expect(readIn("b.example")).toEqual(["Garden", "https://b.example"]);
  act(() => result.current.onChange("name", ""));
  expect(readIn("c.example")).toEqual(["c.example", "https://c.example"]);
});

test("what is changed of the address on show counts where an API has several, and its login stays", () => {
  const endpoints = [
    { method: "GET", endpoint_path: "/beds", tool_name: "beds", request_schema: { type: "object" } },
    { method: "POST", endpoint_path: "/beds", id: "dig", name: "Digs", risk_level: "read" },
  ];
  const saved = readCustomConnection({
    id: "c1",
    kind: "custom_api",
    name: "Garden",
    base_url: "https://garden.example",
    endpoint_path: "/beds",
    method: "POST",
    auth_kind: "bearer",
    secret_configured: true,
    execution_location: "device",
    endpoints,
  })!;
  const place = settingsPlace("custom_api", undefined);
  const { result } = renderHook(
    () => useConnectionForm({ initial: customConnectionToForm(saved), saved, place, onSaved: () => {} }),
    { wrapper: KitProvider },
  );
  const listed = () => JSON.parse(result.current.form.endpoints_json) as unknown;
  const canReuse = () => canReuseSavedDeviceCredentials(result.current.form, saved);
  act(() => result.current.onChange("risk_level", "destructive"));
  act(() => result.current.onChange("tool_name", "dig_over"));
  const changed = { ...endpoints[1], risk_level: "destructive", tool_name: "dig_over" };
  expect([listed(), canReuse()]).toEqual([[endpoints[0], changed], true]);
  act(() => result.current.onChange("request_schema_json", '{"type":'));
  expect(listed()).toEqual([endpoints[0], changed]);
  act(() => result.current.onChange("request_schema_json", '{"type":"object"}'));
  expect([listed(), canReuse()]).toEqual([[endpoints[0], { ...changed, request_schema: { type: "object" } }], false]);
});

const CUSTOM = "/agent/v1/api/connectors/custom-connections";

test.each([
  ["says nothing of its place, the connection is looked at again", {}, "saved"],
  ["has it at another place, that is told, and the next press changes it", { execution_location: "cloud" }, "failed"],
])("an API is connected once: where the cloud's answer %s", async (_, place, outcome) => {
  const { device, home } = await connectedPage();
  const probed = { status: 200, json: { code: 200, data: { code: "ok", tool_defs: [] } } };
  for (const _try of [1, 2]) device.fail("POST /api/v1/connectors/custom-local/test", probed);
  cloudAnswersWith((path, data) => {
    const { execution_location: _l, execution_device_sn: _sn, ...rest } = data as Record<string, unknown>;
    return path === CUSTOM || (outcome === "failed" && path.startsWith(CUSTOM)) ? { ...rest, ...place } : data;
  });
  const onSaved = vi.fn();
  const initial = {
    ...defaultCustomConnectionForm("custom_api"),
    name: "Weather",
    base_url: "https://weather.example",
    auth_kind: "bearer" as const,
    secret: "sunny-2026",
  };
  const { result } = renderHook(
    () => useConnectionForm({ initial, saved: undefined, place: settingsPlace("custom_api", device.sn), onSaved }),
    { wrapper: KitProvider },
  );
  const press = async () => {
    act(() => result.current.save());
    await until(() => result.current.busy === undefined);
  };
  await press();
  if (outcome === "failed") await press();
  expect([onSaved.mock.calls.length, result.current.told?.tone]).toEqual(
    outcome === "saved" ? [1, undefined] : [0, "error"],
  );
  const made = home.world.journal.entries.filter(({ method, path }) => method === "POST" && path === CUSTOM);
  expect(made).toHaveLength(1);

  if (outcome === "saved") return;
  // The cloud has the login by now. It isn't taken along to another address.
  act(() => result.current.onChange("secret", ""));
  act(() => result.current.onChange("base_url", "https://elsewhere.example"));
  await press();
  expect(result.current.faults).toEqual({ secret: "required" });
});

test.each([
  [
    "that was typed over another one is saved beside it",
    "/plots",
    ["GET /beds beds", "POST /beds dig", "POST /plots "],
  ],
  ["that is in the list already is there once", "beds", ["GET /beds beds", "POST /beds dig"]],
])("an address of an API %s", async (_, typed, expected) => {
  const { device } = await connectedPage();
  device.fail("POST /api/v1/connectors/custom-local/test", {
    status: 200,
    json: { code: 200, data: { code: "ok", tool_defs: [] } },
  });
  const endpoints = [
    { method: "GET", endpoint_path: "/beds", tool_name: "beds" },
    { method: "POST", endpoint_path: "/beds", tool_name: "dig" },
  ];
  const initial = {
    ...defaultCustomConnectionForm("custom_api"),
    name: "Garden",
    base_url: "https://garden.example",
    endpoint_path: "/beds",
    method: "POST" as const,
    tool_name: "dig",
    endpoints_json: JSON.stringify(endpoints),
  };
  const onSaved = vi.fn<(connection: CustomConnection) => void>();
  const { result } = renderHook(
    () => useConnectionForm({ initial, saved: undefined, place: settingsPlace("custom_api", device.sn), onSaved }),
    { wrapper: KitProvider },
  );
  act(() => result.current.onChange("endpoint_path", typed));
  act(() => result.current.save());
  await until(() => onSaved.mock.calls.length);
  const saved = onSaved.mock.calls[0]![0].endpoints ?? [];
  expect(saved.map(({ method, endpoint_path: path, tool_name: name = "" }) => `${method} ${path} ${name}`)).toEqual(
    expected,
  );
});

test.each([
  ["a token", { auth_kind: "bearer" as const }, { secret: "required" }],
  [
    "its second header",
    {
      auth_kind: "header" as const,
      auth_header_name: "X-Api-Key",
      secret: "sunny-2026",
      auth_headers_json: '{"X-Client":""}',
    },
    { auth_headers_json: "required" },
  ],
])("a new connection isn't saved without %s", async (_, more, faults) => {
  const { device } = await connectedPage();
  const initial = {
    ...defaultCustomConnectionForm("custom_mcp"),
    name: "Garden",
    url: "https://garden.example",
    ...more,
  };
  const place = settingsPlace("custom_mcp", device.sn);
  const { result } = renderHook(() => useConnectionForm({ initial, saved: undefined, place, onSaved: () => {} }), {
    wrapper: KitProvider,
  });
  act(() => result.current.save());
  await until(() => result.current.busy === undefined);
  expect(result.current.faults).toEqual(faults);
});
