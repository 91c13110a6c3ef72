import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { changedFields, changesLeftIn, useKeptWords } from "#src/hooks/use-kept-words.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/profile.ts";
import { deleteInCloud, getCustomConnection, refreshInCloud } from "#src/services/connectors/custom/cloud.ts";
import { customConnectionToForm, defaultCustomConnectionForm } from "#src/services/connectors/custom/form.ts";
import { keptConnection, withoutSecrets } from "#src/services/connectors/custom/kept-form.ts";
import { startsProgram } from "#src/services/connectors/custom/payload.ts";
import type { CustomConnection, CustomKind } from "#src/services/connectors/custom/records.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { loadCustomMCPDeviceCatalog } from "#src/stores/connectors/custom/device.ts";
import { settingsPlace } from "#src/stores/connectors/custom/receipts.ts";
import { loadCustomConnections } from "#src/stores/connectors/sources.ts";
import { useNoDeviceBound } from "#src/stores/relay/no-device-bound.ts";
import { usePageGuard } from "../../settings/use-page-guard.ts";
import { AddressCheck } from "./address-check.tsx";
import { APIFields, FurtherFields, MCPFields, SignInFields } from "./field-groups.tsx";
import { TextField } from "./form-fields.tsx";
import { ImportedEndpoints, NewerDescription, useOpenAPI } from "./open-api.tsx";
import { OAuthSignIn } from "./oauth-sign-in.tsx";
import { Publication } from "./publication.tsx";
import { takenServerIsSaved } from "./pasted-servers.ts";
import { StartingPoints } from "./starting-points.tsx";
import { ToolPreview } from "./tool-preview.tsx";
import { failureOf, useConnectionForm } from "./use-connection-form.ts";

/** Which connection is under edit: one that is there, or a new one of a kind. */
export type OwnTarget = { kind: CustomKind; id?: string };
type Props = { target: OwnTarget; onBack: () => void };

export function OwnConnectionPage(props: Props) {
  const [attempt, setAttempt] = useState(0);
  return <LoadedPage key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

/** Reads the whole record first; lists only have what they show. */
function LoadedPage({ target, onBack, onRetry }: Props & { onRetry: () => void }) {
  const { t } = useTranslation("connections");
  const { kind, id } = target;
  const [loaded, setLoaded] = useState<CustomConnection | "failed">();
  useEffect(() => {
    const wanted = new AbortController();
    const load = async (known: string) => {
      const [row] = await loadCustomMCPDeviceCatalog([await getCustomConnection(known)]);
      return row;
    };
    if (id === undefined) return undefined;
    load(id).then(
      (row) => !wanted.signal.aborted && row && setLoaded(row),
      () => !wanted.signal.aborted && setLoaded("failed"),
    );
    return () => wanted.abort();
  }, [id]);
  const title = typeof loaded === "object" ? loaded.name : id === undefined ? t(`own.new.${kind}`) : "";
  useSettingsPageHeader(title || t("own.tab"), onBack);
  if (loaded === "failed") return <DataUnavailableState availability="error" onAction={onRetry} />;
  if (id !== undefined && !loaded) return <SkeletonText className="pt-3" />;
  return <Editor key={loaded?.id ?? kind} kind={kind} saved={loaded} onBack={onBack} onUpdated={setLoaded} />;
}

type EditorProps = {
  kind: CustomKind;
  saved: CustomConnection | undefined;
  onBack: () => void;
  onUpdated: (connection: CustomConnection) => void;
};

function Editor({ kind, saved, onBack, onUpdated }: EditorProps) {
  const { t } = useTranslation(["connections", "profile"]);
  const hasNoDevice = useNoDeviceBound();
  const confirm = useConfirm();
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn);
  const isConnected = useConnectionStore(selectIsConnected);
  const [initial] = useState(() => (saved ? customConnectionToForm(saved) : defaultCustomConnectionForm(kind)));
  const place = settingsPlace(kind, deviceSn ?? undefined);
  const name = `connection ${saved?.id ?? kind}`;
  const [before, setBefore] = useState(() => withoutSecrets(initial) ?? {});
  const [left] = useState(() => changesLeftIn(name, keptConnection, before, ["description"]));
  const onSaved = () => {
    if (!saved) takenServerIsSaved();
    onBack();
  };
  const editor = useConnectionForm({ initial, left, saved, place, onSaved });
  const api = useOpenAPI(editor, saved, (connection) => {
    onUpdated(connection);
    editor.reset(connection);
    setBefore(withoutSecrets(customConnectionToForm(connection)) ?? {});
    void loadCustomConnections();
  });
  const { form, faults, onChange, busy, told, isChanged, tools } = editor;
  useKeptWords(name, () => (isChanged ? changedFields(withoutSecrets(form) ?? {}, before) : undefined));
  usePageGuard({ dirty: isChanged, locked: busy === "save" });
  const running = useRef(false);
  const [working, setWorking] = useState<"refresh" | "delete">();

  const act = async (what: "refresh" | "delete", work: () => Promise<void>, fallback: string) => {
    if (running.current) return;
    running.current = true;
    setWorking(what);
    await work().catch((error: unknown) => editor.tell({ tone: "error", text: failureOf(error, fallback) }));
    running.current = false;
    setWorking(undefined);
  };
  /** The device, or the cloud, looks at its tools anew. What is being typed stays. */
  const refresh = () =>
    act(
      "refresh",
      async () => {
        if (!saved) return;
        const found =
          kind === "custom_api"
            ? await refreshInCloud(saved.id)
            : await loadCustomMCPDeviceCatalog([saved], { refresh: true }).then(([row]) => row);
        if (!found) return;
        const known = new Set(tools.map(({ name }) => name));
        const now = new Set(found.tool_defs.map(({ name }) => name));
        const added = [...now].filter((name) => !known.has(name)).length;
        const removed = [...known].filter((name) => !now.has(name)).length;
        editor.showTools(found.tool_defs, true);
        const isAway = found.device_catalog_ready === false;
        editor.tell(
          isAway
            ? { tone: "error", text: t("own.failed.unreachable", { device: deviceNameOf(deviceSn) }) }
            : {
                tone: "success",
                text: added + removed ? t("own.tools.changed", { added, removed }) : t("own.tools.same"),
              },
        );
        void loadCustomConnections();
      },
      t("own.failed.refresh"),
    );
  const signedIn = async () => {
    const [now] = await Promise.all([saved && getCustomConnection(saved.id), loadCustomConnections()]);
    if (now) onUpdated(now);
  };
  const remove = () =>
    act(
      "delete",
      async () => {
        if (!saved) return;
        const isSure = await confirm({
          title: t("own.delete.title", { name: saved.name }),
          description: t("own.delete.text"),
          confirmLabel: t("own.delete.yes"),
          cancelLabel: t("own.delete.no"),
          tone: "destructive",
        });
        if (!isSure) return;
        await deleteInCloud(saved.id);
        await loadCustomConnections({ hasDeleted: kind === "custom_mcp" });
        onBack();
      },
      t("own.failed.delete"),
    );

  const fields = { form, faults, onChange };
  return (
    <SubViewLayout>
      <form
        className="grid gap-5"
        onSubmit={(event) => {
          event.preventDefault();
          editor.save();
        }}
      >
        {!saved && <StartingPoints kind={kind} fill={editor.fill} importSchema={api.read} />}
        <TextField {...fields} name="name" label={t("own.form.name")} />
        {kind === "custom_mcp" ? <MCPFields {...fields} /> : <APIFields {...fields} isImporting={!!api.imported} />}
        {!startsProgram(form) && isConnected && <AddressCheck form={form} />}
        {saved && kind === "custom_api" && !api.imported && <NewerDescription api={api} />}
        <ImportedEndpoints api={api} isSaved={saved !== undefined} />
        <SignInFields {...fields} />
        {saved?.auth_kind === "oauth2_authorization_code" && (
          <OAuthSignIn connection={saved} onSignedIn={() => void signedIn().catch(() => {})} />
        )}
        <FurtherFields {...fields} />
        {!isConnected && (
          <p className="text-footnote text-secondary">
            {hasNoDevice ? t("profile:devices.none") : t("own.needsDevice", { device: deviceNameOf(deviceSn) })}
          </p>
        )}
        <div className="flex flex-wrap items-center gap-2">
          <p
            role={told?.tone === "error" ? "alert" : "status"}
            className={
              told?.tone === "error"
                ? "min-w-40 flex-1 text-footnote text-error"
                : "min-w-40 flex-1 text-footnote text-secondary"
            }
          >
            {told?.text}
          </p>
          <Button
            variant="outline"
            busy={busy === "test"}
            disabled={busy === "save" || !isConnected}
            onClick={editor.test}
          >
            {t("own.test")}
          </Button>
          <Button type="submit" busy={busy === "save"} disabled={busy === "test" || !isConnected}>
            {t("own.save")}
          </Button>
        </div>
      </form>
      <ToolPreview tools={tools} newNames={editor.newNames} />
      {saved && (
        <>
          <div className="flex gap-2">
            <Button
              variant="outline"
              size="sm"
              busy={working === "refresh"}
              disabled={working === "delete"}
              onClick={() => void refresh()}
            >
              {t("own.tools.refresh")}
            </Button>
            <Button
              variant="ghost"
              size="sm"
              busy={working === "delete"}
              disabled={working === "refresh"}
              onClick={() => void remove()}
            >
              {t("own.delete.yes")}
            </Button>
          </div>
          <Publication connection={saved} />
        </>
      )}
      {editor.question}
    </SubViewLayout>
  );
}
