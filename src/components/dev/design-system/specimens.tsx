import {
  Bell,
  Building2,
  CloudSun,
  FileText,
  FlaskConical,
  type LucideIcon,
  Map as MapIcon,
  MessageSquare,
  PanelTop,
  Palette,
  Text,
} from "lucide-react";
import { useState } from "react";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { changeLanguage, useTranslation } from "#src/i18n/index.ts";
import { GalleryPage } from "../gallery-page.tsx";
import { Buttons, Choices, Fields, Views } from "./controls.tsx";
import { Icons } from "./icons.tsx";
import { InteractionStates } from "./interaction-states.tsx";
import { Menus } from "./menus.tsx";
import { Notices, Overlays } from "./overlays.tsx";
import { Overview } from "./overview.tsx";
import { Pages } from "./pages.tsx";
import { type SampleKind, sampleTexts } from "./sample-texts.ts";
import { Filter } from "./section.tsx";
import { Signs } from "./signs.tsx";
import { States } from "./states.tsx";
import { Tokens } from "./tokens.tsx";

const galleries: [path: string, name: string, icon: LucideIcon][] = [
  ["notices", "Notices", Bell],
  ["dialogs", "Dialogs", PanelTop],
  ["documents", "Documents", FileText],
  ["chat", "Chat", MessageSquare],
  ["chat-timeline", "Turns", Text],
  ["fixtures", "Fixtures", FlaskConical],
  ["office-plan", "Office: plan", MapIcon],
  ["office-art", "Office: art", Palette],
  ["office-scene", "Office: scene", Building2],
  ["office-world", "Office: world", CloudSun],
];

/** Every control of the kit in every state, in both themes and languages and with long texts. */
export function Specimens() {
  const { i18n } = useTranslation();
  const [long, setLong] = useState(false);
  const [filter, setFilter] = useState("");
  const texts: SampleKind = long ? "long" : i18n.language === "zh-CN" ? "zh-CN" : "en";
  const choose = (kind: SampleKind) => {
    setLong(kind === "long");
    void changeLanguage(kind === "zh-CN" ? "zh-CN" : "en");
  };
  const words = sampleTexts[texts];
  return (
    <GalleryPage
      title="Interface kit"
      isHub
      texts={
        <SegmentedControl
          ariaLabel="Texts"
          selectionRole="radio"
          value={texts}
          onChange={choose}
          options={[
            { value: "en", label: "English" },
            { value: "zh-CN", label: "中文" },
            { value: "long", label: "Long" },
          ]}
        />
      }
    >
      <nav aria-label="Galleries" className="grid grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-2 pb-5">
        {galleries.map(([path, name, Icon]) => (
          <a
            key={path}
            href={`#/workspace/dev/${path}`}
            className="flex items-center gap-2.5 rounded-card border border-line px-3 py-2.5 text-small hover:bg-fill"
          >
            <Icon className="shrink-0 text-rest" aria-hidden />
            <span className="truncate">{name}</span>
          </a>
        ))}
      </nav>
      <SearchField value={filter} onValueChange={setFilter} placeholder="Filter" />
      <Filter value={filter}>
        <Overview galleries={galleries.length} />
        {[
          Buttons,
          InteractionStates,
          Fields,
          Choices,
          Views,
          Signs,
          Menus,
          Notices,
          Overlays,
          States,
          Pages,
          Icons,
          Tokens,
        ].map((Part) => (
          <Part key={Part.name} words={words} />
        ))}
      </Filter>
    </GalleryPage>
  );
}
