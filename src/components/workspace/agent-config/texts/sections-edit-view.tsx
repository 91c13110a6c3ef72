import { LibraryBig, Plus, UserRound } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { useKeptWords, wordsLeftIn } from "#src/hooks/use-kept-words.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import {
  agentKey,
  type AgentPlace,
  changeSections,
  loadAgentProfile,
  useAgentTexts,
} from "#src/stores/agent-texts/index.ts";
import { SectionChangedError } from "#src/stores/agent-texts/sections.ts";
import { agentForm } from "#src/stores/chat/drafts/form-names.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import { useUnsaved } from "../frame/unsaved.ts";
import { LoadedTexts } from "./loaded-texts.tsx";
import { ParagraphCard } from "./paragraph-card.tsx";
import { saveFailureText } from "./reason.ts";
import { type Card, SectionsEditor, writtenSections } from "./sections-editor.ts";

const LISTS = { USER: "user", MEMORY: "memory" } as const;
const ICONS = { USER: UserRound, MEMORY: LibraryBig };

type SectionsEditViewProps = { agent: Agent; place: AgentPlace; fileKey: keyof typeof LISTS };

/** What the agent knows of the user, or has learnt by itself. Both of them write it. */
export function SectionsEditView({ agent, place, fileKey }: SectionsEditViewProps) {
  const { t } = useTranslation(["agent", "common"]);
  const confirm = useConfirm();
  const list = LISTS[fileKey];
  const profile = useAgentTexts((texts) => texts.profiles[agentKey(place)]);
  const form = agentForm(list, agentKey(place));
  const [editor] = useState(
    () =>
      new SectionsEditor(
        (change) => changeSections(place, list, change),
        saveFailureText,
        wordsLeftIn(form, writtenSections),
      ),
  );
  useKeptWords(form, () => (editor.isDirty ? editor.written : undefined));
  const { cards } = useStore(editor.store);
  useEffect(
    () => void loadAgentProfile({ deviceSn: place.deviceSn, agentId: place.agentId }),
    [place.deviceSn, place.agentId],
  );
  const sections = profile?.value?.[list];
  useEffect(() => {
    if (sections) editor.show(sections);
  }, [editor, sections]);
  useUnsaved({ isDirty: () => editor.isDirty, save: () => editor.saveAll() });

  const done = async ({ id }: Card) => {
    const isChange = editor.isDirty;
    if ((await editor.done(id)) && isChange) notify.success(t("config.saveSuccess"), { id: "agent-text" });
  };
  const remove = async (card: Card) => {
    const title = card.stored?.title?.trim();
    const isSure = await confirm({
      title: title ? t("sections.deleteQuestion", { title }) : t("sections.deleteUnnamed"),
      description: t(`sections.${fileKey}.deleteSubtitle`, { name: agent.name }),
      confirmLabel: t("common:delete"),
      cancelLabel: t("sections.keep"),
      tone: "destructive",
    });
    if (!isSure) return;
    await editor.remove(card).catch((error: unknown) => {
      console.warn("[agents] a section couldn't be deleted:", error);
      const reason = error instanceof SectionChangedError;
      notify.error(reason ? t("sections.changed", { name: agent.name }) : saveFailureText(error), { id: "agent-text" });
    });
  };
  return (
    <AgentPage
      title={t(`nav.${fileKey}`)}
      intro={t(`sections.${fileKey}.hint`, { name: agent.name })}
      actions={
        sections && (
          <Button variant="outline" size="sm" onClick={() => editor.add()}>
            <Plus aria-hidden />
            {t("sections.add")}
          </Button>
        )
      }
    >
      <LoadedTexts loaded={profile} onRetry={() => void loadAgentProfile(place)}>
        {() =>
          cards.length > 0 ? (
            <InfoPanel>
              {cards.map((card, index) => (
                <ParagraphCard
                  key={card.id}
                  card={card}
                  index={index}
                  onWrite={(part) => editor.write(card.id, part)}
                  onStartEdit={() => editor.begin(card.id)}
                  onSaveEdit={() => void done(card)}
                  onCancelEdit={() => editor.cancel(card.id)}
                  onAskDelete={() => void remove(card)}
                />
              ))}
            </InfoPanel>
          ) : (
            <EmptyState
              icon={ICONS[fileKey]}
              title={t(`sections.${fileKey}.emptyTitle`)}
              description={t(`sections.${fileKey}.emptySubtitle`, { name: agent.name })}
            />
          )
        }
      </LoadedTexts>
    </AgentPage>
  );
}
