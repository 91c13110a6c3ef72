import { useState } from "react";
import { useStore } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { optional, type ReadBy, record } from "#shared/readers.ts";
import { Button } from "#src/components/ui/button.tsx";
import type { LeaveForNavigation } from "#src/components/workspace/schedule/use-task-conversation.ts";
import { Field, Input, TextArea } from "#src/components/ui/input.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useKeptWords, wordsLeftIn } from "#src/hooks/use-kept-words.ts";
import { t, useTranslation } from "#src/i18n/agent.ts";
import {
  agentKey,
  type AgentPlace,
  asTyped,
  clientOf,
  loadAgentConfigs,
  saveAgentFile,
  useAgentTexts,
} from "#src/stores/agent-texts/index.ts";
import { agentForm } from "#src/stores/chat/drafts/form-names.ts";
import { type Agent, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { tellOfBothTexts } from "#src/utils/both-texts.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import { useUnsaved } from "../frame/unsaved.ts";
import { AgentPicture } from "./agent-picture.tsx";
import { LoadedTexts } from "./loaded-texts.tsx";
import { TalkAgain } from "./talk-again.tsx";
import { PlainError, saveFailureText } from "./reason.ts";
import { TextEdit, writtenText } from "./text-edit.ts";

const LONGEST_NAME = 200;
const LONGEST_DESCRIPTION = 1000;
const keptWords = record({
  name: optional(writtenText),
  description: optional(writtenText),
  soul: optional(writtenText),
});

async function rename(place: AgentPlace, wanted: string): Promise<void> {
  const name = wanted.trim();
  if (!name) throw new PlainError(t("agent:soul.nameMissing"));
  // Another device may have come meanwhile, whose agents can go by the same ids.
  clientOf(place);
  if (!(await useWorkspaceStore.getState().renameAgent(place.agentId, name)))
    throw new PlainError(t("agent:soul.renameFailed"));
}

async function describe(place: AgentPlace, was: string, wanted: string): Promise<void> {
  const client = clientOf(place);
  const { description: stored = "" } = await client.getAgent(place.agentId);
  let haveMet = false;
  const texts = [was, wanted, asTyped(stored)].map((text) => text.trim()) as [string, string, string];
  const description = mergeTexts(...texts, () => (haveMet = true));
  // The device would cut off the end.
  if (description.length > LONGEST_DESCRIPTION) throw new PlainError(t("agent:soul.tooLong"));
  await client.updateAgent(place.agentId, { description });
  if (haveMet) tellOfBothTexts();
  // The list may not come, and the old text would stand in the field again.
  const isIt = ({ id, deviceSn }: Agent) => id === place.agentId && snMatches(deviceSn, place.deviceSn);
  useWorkspaceStore.setState(({ agents }) => ({
    agents: agents.map((agent) => (isIt(agent) ? { ...agent, description } : agent)),
  }));
  await useWorkspaceStore.getState().fetchAgents();
}

/** What was begun before another text was stored would take its place. */
const unlessNewer = (left: ReadBy<typeof writtenText> | undefined, stored: string) =>
  left?.was === stored ? left : undefined;

type SoulViewProps = { agent: Agent; place: AgentPlace; leave: LeaveForNavigation };

/** Who the agent is: its name, what it is for, and how it introduces itself to itself. */
export function SoulView({ agent, place, leave }: SoulViewProps) {
  const { t } = useTranslation(["agent", "common"]);
  const form = agentForm("soul", agentKey(place));
  const [left] = useState(() => wordsLeftIn(form, keptWords));
  const [name] = useState(
    () => new TextEdit((_was, now) => rename(place, now), saveFailureText, unlessNewer(left?.name, agent.name)),
  );
  const [description] = useState(
    () => new TextEdit((was, now) => describe(place, was, now), saveFailureText, left?.description),
  );
  const [soul] = useState(
    () => new TextEdit((was, now) => saveAgentFile(place, "SOUL", was, now), saveFailureText, left?.soul),
  );
  const nameState = useStore(name.store);
  const descriptionState = useStore(description.store);
  const soulState = useStore(soul.store);
  const files = useAgentTexts((texts) => texts.files[agentKey(place)]);
  const isDirty = () => name.isDirty || description.isDirty || soul.isDirty;
  useKeptWords(form, () =>
    isDirty() ? { name: name.written, description: description.written, soul: soul.written } : undefined,
  );
  const persist = async () => {
    const saved = await Promise.all([name.save(), description.save(), soul.save()]);
    return saved.every(Boolean);
  };
  useUnsaved({ isDirty, save: persist });
  const save = async () => {
    if (await persist()) notify.success(t("config.saveSuccess"), { id: "agent-text" });
  };
  const isSaving = nameState.isSaving || descriptionState.isSaving || soulState.isSaving;
  return (
    <AgentPage
      title={t("nav.soul")}
      actions={
        files?.value && (
          <Button size="sm" disabled={!isDirty()} busy={isSaving} onClick={() => void save()}>
            {t(isSaving ? "config.saving" : "config.save")}
          </Button>
        )
      }
      intro={t("soul.intro", { name: agent.name })}
    >
      <LoadedTexts loaded={files} onRetry={() => void loadAgentConfigs(place)}>
        {(value) => {
          const stored = asTyped(value["SOUL"] ?? "");
          return (
            <div className="grid gap-5">
              <AgentPicture agent={agent} place={place} />
              <Field label={t("soul.name")} error={nameState.error}>
                {(control) => (
                  <Input
                    {...control}
                    dir="auto"
                    maxLength={LONGEST_NAME}
                    value={nameState.edit?.text ?? agent.name}
                    onChange={({ target }) => name.write(agent.name, target.value)}
                  />
                )}
              </Field>
              <Field label={t("create.description")} error={descriptionState.error}>
                {(control) => (
                  <TextArea
                    {...control}
                    dir="auto"
                    rows={2}
                    maxLength={LONGEST_DESCRIPTION}
                    className="max-h-40 min-h-16"
                    value={descriptionState.edit?.text ?? agent.description}
                    onChange={({ target }) => description.write(agent.description, target.value)}
                  />
                )}
              </Field>
              <Field label={t("soul.introduction")} note={t("soul.introductionNote")} error={soulState.error}>
                {(control) => (
                  <TextArea
                    {...control}
                    dir="auto"
                    rows={12}
                    className="min-h-60 py-2.5"
                    value={soulState.edit?.text ?? stored}
                    onChange={({ target }) => soul.write(stored, target.value)}
                  />
                )}
              </Field>
              {agent.id === "main" && <TalkAgain name={agent.name} place={place} leave={leave} />}
            </div>
          );
        }}
      </LoadedTexts>
    </AgentPage>
  );
}
