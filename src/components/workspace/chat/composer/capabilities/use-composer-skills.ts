import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import {
  captureDraftScope,
  isDraftScopeActive,
  type SkillDraft,
  useDraftStore,
} from "#src/stores/chat/drafts/index.ts";
import { currentChatPrincipal } from "#src/stores/chat/principal.ts";

export type ChosenSkill = SkillDraft["skills"][number];

export const MOST_SKILLS = 4;
const SLUG = /^[a-z0-9_-]{1,64}$/;
const NONE: readonly ChosenSkill[] = [];

function keep(draftKey: string | undefined, change: (draft: SkillDraft) => SkillDraft): boolean {
  const scope = captureDraftScope();
  const ownerSub = currentChatPrincipal()?.sub;
  if (!draftKey || !ownerSub || !scope.deviceSn) return false;
  const { skillsByConv, setSkillDraft } = useDraftStore.getState();
  const draft = skillsByConv[draftKey] ?? { ownerSub, deviceSn: scope.deviceSn, creation: false, skills: [] };
  const isKept = setSkillDraft(draftKey, change(draft), scope);
  if (!isKept && isDraftScopeActive(scope))
    notify.warning(t("chat:inputBar.draftNotSaved"), { id: "chat:inputBar.draftNotSaved" });
  return isKept;
}

/** Whether the next message is to make a new skill. */
export const useSkillCreation = (draftKey: string | undefined): boolean =>
  useDraftStore(({ skillsByConv }) => skillsByConv[draftKey ?? ""]?.creation ?? false);

/** The skills that the next message asks for. */
export const useChosenSkills = (draftKey: string | undefined): readonly ChosenSkill[] =>
  useDraftStore(({ skillsByConv }) => skillsByConv[draftKey ?? ""]?.skills ?? NONE);

export const composerSkills = {
  /** Whether the next message asks for it now. */
  choose: (draftKey: string | undefined, skill: ChosenSkill): boolean => {
    const { skills = NONE } = useDraftStore.getState().skillsByConv[draftKey ?? ""] ?? {};
    if (skills.some(({ slug }) => slug === skill.slug)) return true;
    if (!SLUG.test(skill.slug) || skills.length >= MOST_SKILLS) return false;
    return keep(draftKey, (draft) => ({ ...draft, skills: [...draft.skills, skill] }));
  },
  remove: (draftKey: string | undefined, slug: string): boolean =>
    keep(draftKey, (draft) => ({ ...draft, skills: draft.skills.filter((one) => one.slug !== slug) })),
  /** Whether the next message is to make a new skill. */
  create: (draftKey: string | undefined, creation = true): boolean =>
    keep(draftKey, (draft) => ({ ...draft, creation })),
  /** What a composer has chosen, which it gives away. */
  take: (draftKey: string): SkillDraft | undefined => {
    const draft = useDraftStore.getState().skillsByConv[draftKey];
    if (draft) keep(draftKey, () => ({ ...draft, creation: false, skills: [] }));
    return draft;
  },
  /** Gives a composer these skills, unless others were chosen there since. */
  restore: (draftKey: string, draft: SkillDraft | undefined): void => {
    if (draft && !useDraftStore.getState().skillsByConv[draftKey]) keep(draftKey, () => draft);
  },
};

/** An agent takes up a skill that a message begins with. */
export const withSkills = (text: string, { skills, creation }: Pick<SkillDraft, "skills" | "creation">): string =>
  [...skills.map(({ slug }) => `/${slug}`), creation ? t("chat:inputBar.skillCreatorPrompt") + text : text].join(" ");
