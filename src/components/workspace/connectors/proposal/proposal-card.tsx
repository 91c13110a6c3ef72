import { Braces, Check, Server } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { flag, record } from "#shared/readers.ts";
import { APIFields, MCPFields, SignInFields } from "#src/components/profile/connectors/own/field-groups.tsx";
import { TextField } from "#src/components/profile/connectors/own/form-fields.tsx";
import { useConnectionForm } from "#src/components/profile/connectors/own/use-connection-form.ts";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { ReadContext, useReading } from "#src/components/ui/agreeing/to-be-read.ts";
import { Button } from "#src/components/ui/button.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useKeptWords, wordsLeftIn } from "#src/hooks/use-kept-words.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { readConnectionDraft, resolveCustomConnectionTemplate } from "#src/services/connectors/custom/cloud.ts";
import {
  type CustomConnectionFormState,
  customConnectionDraftToForm,
  defaultCustomConnectionForm,
  type OnFieldChange,
  withRiskOfMethods,
} from "#src/services/connectors/custom/form.ts";
import { keptConnection, withoutSecrets } from "#src/services/connectors/custom/kept-form.ts";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";
import { trackEvent } from "#src/services/tracking/index.ts";
import { activateConnectorForChat } from "#src/stores/chat/connectors/activation.ts";
import { connectionOfProposal, rememberProposal } from "#src/stores/chat/connectors/proposals.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { recoverCreation } from "#src/stores/connectors/custom/creation.ts";
import {
  type CreationPlace,
  currentConnectorCreationAuthorityScope,
  findConnectorCreationReceipt,
} from "#src/stores/connectors/custom/receipts.ts";
import { knownConnectorSources, loadCustomConnections } from "#src/stores/connectors/sources.ts";
import type { ConnectorSetupDraft } from "#src/utils/chat-text/connector-setup-draft.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { ownLife, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { ProposedTarget } from "./proposed-target.tsx";

type Props = { draft: ConnectorSetupDraft; agentId: string; sessionId: string; cardKey: string };

/** What was typed into proposals: a card goes with its message when that is scrolled far away. Secrets are on no disk. */
const begun = new BoundedMap<string, { form: CustomConnectionFormState; isOpen: boolean }>(20);
subscribeSessionEpochBoundary(() => begun.clear());

const keptProposal = record({ form: keptConnection, isOpen: flag });
const keptAs = (identity: string) => `proposal ${shortHash(identity)}`;

/** What was typed into it before, also in a session that has ended by itself. */
function begunBefore(identity: string, proposed: CustomConnectionFormState) {
  if (begun.has(identity)) return begun.get(identity);
  const kept = wordsLeftIn(keptAs(identity), keptProposal);
  if (kept) begun.set(identity, { isOpen: kept.isOpen, form: { ...proposed, ...kept.form } });
  return begun.get(identity);
}

async function formOf(draft: ConnectorSetupDraft): Promise<CustomConnectionFormState> {
  if (draft.version === 2) {
    const template = { id: draft.templateId, version: draft.templateVersion };
    const deviceSn = useConnectionStore.getState().targetSn ?? undefined;
    const resolved = await resolveCustomConnectionTemplate(template, draft.variables, deviceSn);
    if (resolved.kind !== draft.kind) throw new Error("the template makes another kind of connection");
    return customConnectionDraftToForm(resolved);
  }
  const read = draft.connection && readConnectionDraft(draft.connection);
  return read ? customConnectionDraftToForm(withRiskOfMethods(read)) : defaultCustomConnectionForm(draft.kind);
}

/** An agent proposes a connection. Until the user presses its button, nothing is reached, started or saved. */
export function ProposalCard(props: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const { draft, cardKey } = props;
  // A proposal that changes is another one, and nothing that was typed for the first goes to the second.
  const identity = `${cardKey} ${JSON.stringify(draft)}`;
  const { value: form, hasFailed, retry } = useLoaded(`proposal ${identity}`, () => formOf(draft));
  if (form) return <Proposal key={identity} identity={identity} proposed={form} {...props} />;
  if (!hasFailed) return null;
  return (
    <ChatCard testId="connector-proposal">
      <div className="flex items-center gap-3">
        <p className="flex-1">{t("proposal.failed")}</p>
        <Button variant="outline" size="sm" onClick={retry}>
          {t("common:retry")}
        </Button>
      </div>
    </ChatCard>
  );
}

type ProposalProps = Props & { identity: string; proposed: CustomConnectionFormState };

function Proposal({ identity, proposed, draft, agentId, sessionId, cardKey }: ProposalProps) {
  const { t } = useTranslation("connections");
  const { kind } = draft;
  const place: CreationPlace = { agentId, sessionId, cardKey, kind };
  const isConnected = useConnectionStore(selectIsConnected);
  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const [made, setMade] = useState<string>();
  const [isRecovering, setRecovering] = useState(() => {
    const scope = currentConnectorCreationAuthorityScope();
    return scope !== undefined && findConnectorCreationReceipt(scope, place) !== undefined;
  });
  const [before] = useState(() => begunBefore(identity, proposed));
  const [isOpen, setOpen] = useState(before?.isOpen ?? !proposed.name);
  const { isRead, tellRead } = useReading();
  const finish = async ({ id, name }: CustomConnection) => {
    await activateConnectorForChat({ created: { kind, id }, agentId, sessionId }, name);
    rememberProposal(cardKey, id);
    begun.delete(identity);
    trackEvent("connector", "create_completed", { kind, source: "chat", outcome: "success" });
  };
  const onSaved = ({ name }: CustomConnection) => setMade(name);
  const editor = useConnectionForm({ initial: proposed, left: before?.form, saved: undefined, place, onSaved, finish });

  /** Goes on where the page broke off, and finds what was made from here before. */
  const onReady = useEffectEvent(async () => {
    const done = connectionOfProposal(cardKey);
    if (done !== undefined) {
      await loadCustomConnections();
      return knownConnectorSources().customConnections.find(({ id }) => id === done)?.name;
    }
    try {
      const recovered = await recoverCreation(place, finish);
      if (recovered) void loadCustomConnections();
      return recovered?.name;
    } catch (error) {
      console.warn("[connectors] a broken-off creation couldn't be finished yet:", error);
      return undefined;
    } finally {
      setRecovering(false);
    }
  });
  useEffect(() => {
    if (!isConnected) return undefined;
    const { isOver, end } = ownLife();
    void onReady().then((name) => !isOver() && name !== undefined && setMade(name));
    return end;
  }, [isConnected]);

  const { form, faults, busy, told, isChanged } = editor;
  useKeptWords(keptAs(identity), () =>
    isChanged && made === undefined ? { form: withoutSecrets(form), isOpen } : undefined,
  );
  const onChange: OnFieldChange = (field, value) => {
    const before = begun.get(identity)?.form ?? form;
    begun.set(identity, { form: { ...before, [field]: value }, isOpen });
    editor.onChange(field, value);
  };
  // What is missing or wrong stands at its field, so the fields have to be there, and stay while they are mended.
  const isWrong = Object.keys(faults).some((name) => !name.startsWith("secret"));
  if (isWrong && !isOpen) setOpen(true);
  const Icon = kind === "custom_mcp" ? Server : Braces;
  if (made !== undefined) {
    return (
      <ChatCard testId="connector-proposal">
        <p role="status" className="flex items-center gap-2.5">
          <Check aria-hidden className="size-4 shrink-0 text-success" />
          {t("connected", { service: made })}
        </p>
      </ChatCard>
    );
  }
  const fields = { form, faults, onChange };
  const mayConnect = isConnected && !isRecovering && isRead;
  const note = isRecovering
    ? t("proposal.checking")
    : !isConnected
      ? t("card.deviceAway", { device })
      : isRead
        ? undefined
        : t("program.unread");
  return (
    <ChatCard
      testId="connector-proposal"
      icon={<Icon aria-hidden className="size-4" />}
      title={form.name ? t("proposal.title", { name: form.name }) : t(`own.new.${kind}`)}
    >
      <form
        className="grid gap-3.5"
        onSubmit={(event) => {
          event.preventDefault();
          if (mayConnect) editor.save();
        }}
      >
        <p>{t("proposal.text", { device })}</p>
        {isOpen ? (
          <>
            <TextField {...fields} name="name" label={t("own.form.name")} />
            {kind === "custom_mcp" ? <MCPFields {...fields} /> : <APIFields {...fields} />}
          </>
        ) : (
          <ReadContext value={tellRead}>
            <ProposedTarget form={form} />
          </ReadContext>
        )}
        {(isOpen || form.auth_kind !== "none") && <SignInFields {...fields} />}
        {(told ?? note) && (
          <p role={told ? "alert" : "status"} className={told?.tone === "error" ? "text-footnote text-error" : ""}>
            {told?.text ?? note}
          </p>
        )}
        <div className="flex gap-2">
          <AgreeButton size="sm" busy={busy === "save"} disabled={!mayConnect} onClick={editor.save}>
            {t("proposal.add")}
          </AgreeButton>
          {/* Enter in a field. */}
          <input type="submit" hidden />
          {!isOpen && (
            <Button variant="ghost" size="sm" disabled={!!busy} onClick={() => setOpen(true)}>
              {t("proposal.change")}
            </Button>
          )}
        </div>
      </form>
      {editor.question}
    </ChatCard>
  );
}
