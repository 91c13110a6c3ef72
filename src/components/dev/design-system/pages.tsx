import { History, PanelRight } from "lucide-react";
import { useState } from "react";
import { InfoPanel, InfoRow, ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { chooseByKey } from "#src/components/ui/tabs.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { DesktopModuleHeader, DesktopModuleHeaderTab } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Section } from "./section.tsx";

const views = ["documents", "results"] as const;

export function Pages({ words }: { words: SampleTexts }) {
  const [on, setOn] = useState(true);
  const [tab, setTab] = useState<(typeof views)[number]>("documents");
  return (
    <>
      <Section name="Settings">
        <SubViewLayout title={words.thisApp} description={words.chatFinishedNote} onBack={() => {}} className="px-4">
          <InfoPanel title={words.notifications}>
            <ProfileSettingRow
              label={words.chatFinished}
              description={words.chatFinishedNote}
              control={<Switch checked={on} onCheckedChange={setOn} ariaLabel={words.chatFinished} />}
            />
            <ProfileSettingRow label={words.agentAsks} status={words.paid} statusTone="success" value="1.8" monospace />
            <SettingsNavigationRow label={words.shortcuts} onClick={() => {}} />
            <InfoRow label={words.version} value="1.8.2" />
            <ProfileSettingRow
              label={words.startAfresh}
              description={words.startAfreshNote}
              actionLabel={words.reset}
              onAction={() => {}}
            />
          </InfoPanel>
        </SubViewLayout>
      </Section>
      <Section name="Frames">
        <div className="h-64 overflow-hidden rounded-card">
          <ModuleFrame>
            <DesktopModuleHeader
              titlebar={false}
              start={<span className="truncate font-semibold">{words.file}</span>}
              center={
                <div
                  role="tablist"
                  aria-label={words.files}
                  tabIndex={-1}
                  className="flex gap-6"
                  onKeyDown={(event) => chooseByKey(event, views.indexOf(tab), (at) => setTab(views[at] ?? tab))}
                >
                  {views.map((name) => (
                    <DesktopModuleHeaderTab key={name} role="tab" active={tab === name} onClick={() => setTab(name)}>
                      {words[name]}
                    </DesktopModuleHeaderTab>
                  ))}
                </div>
              }
              end={
                <>
                  <IconButton label={words.later}>
                    <History />
                  </IconButton>
                  <IconButton label={words.results}>
                    <PanelRight />
                  </IconButton>
                </>
              }
            />
            <p className="p-6 text-secondary">{words.deleteNote}</p>
          </ModuleFrame>
        </div>
      </Section>
    </>
  );
}
