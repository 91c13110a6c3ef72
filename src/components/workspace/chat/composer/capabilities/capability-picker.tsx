import { Plug, Sparkles } from "lucide-react";
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { CapabilityMenuButton, moveInMenu } from "./capability-menu.tsx";
import { ConnectorsPanel } from "./connectors-panel.tsx";
import { SkillsPanel } from "./skills-panel.tsx";
import { useCapabilities } from "./use-capabilities.ts";
import { usePanelPlace } from "./use-panel-place.ts";

export type CapabilityPickerProps = {
  draftKey: string | undefined;
  agentId: string;
  conversationId: string | null;
  /** The user goes on writing. */
  onDone: () => void;
};

const SECTIONS = { skills: Sparkles, connectors: Plug } as const;
type Section = keyof typeof SECTIONS;

/** A menu of sections, each with a panel beside it. */
export function ChatCapabilityPicker({ draftKey, agentId, conversationId, onDone }: CapabilityPickerProps) {
  const { t } = useTranslation("chat");
  const menu = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLElement>(null);
  const [section, setSection] = useState<Section>();
  const capabilities = useCapabilities(agentId, conversationId);
  usePanelPlace(menu, panel, section);

  const [entered, setEntered] = useState(section);
  const onEntered = useEffectEvent((into: Section | undefined) => {
    const list = panel.current?.querySelector<HTMLElement>("[data-capability-panel-list]");
    const target = into
      ? (list?.querySelector<HTMLElement>(":scope > [role^=menuitem]:not([aria-disabled=true])") ?? list)
      : menu.current?.querySelector<HTMLElement>(section ? `[data-capability-section=${section}]` : "[role=menuitem]");
    target?.focus();
  });
  useEffect(() => onEntered(entered), [entered]);
  // The rows may come later than the user.
  useEffect(() => {
    const list = panel.current?.querySelector("[data-capability-panel-list]");
    const { activeElement: focused } = document;
    if (entered && (focused === list || focused?.matches("[data-capability-section]"))) onEntered(entered);
  });

  const enter = (next: Section) => {
    setSection(next);
    setEntered(next);
  };
  const onMenuKey = (event: KeyboardEvent<HTMLElement>) => {
    const at = (event.target as HTMLElement).dataset["capabilitySection"] as Section | undefined;
    if (event.key === "ArrowRight" && at) {
      event.preventDefault();
      enter(at);
    } else moveInMenu(event);
  };
  const onPanelKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowLeft" && event.key !== "Escape") return;
    event.preventDefault();
    setEntered(undefined);
  };
  const shared = { panelRef: panel, capabilities, onKeyDown: onPanelKey };
  return (
    <div ref={menu} className="relative">
      <div
        role="menu"
        tabIndex={-1}
        aria-label={t("capabilities.title")}
        className="outline-none"
        onKeyDown={onMenuKey}
      >
        {(Object.keys(SECTIONS) as Section[]).map((name) => (
          <CapabilityMenuButton
            key={name}
            section={name}
            active={section === name}
            icon={SECTIONS[name]}
            label={t(`capabilities.${name}.title`)}
            onActivate={() => enter(name)}
            onHover={() => setSection(name)}
          />
        ))}
      </div>
      {section === "skills" && <SkillsPanel {...shared} draftKey={draftKey} onDone={onDone} />}
      {section === "connectors" && <ConnectorsPanel {...shared} onDone={onDone} />}
    </div>
  );
}
