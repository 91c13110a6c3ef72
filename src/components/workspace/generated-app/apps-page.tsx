import { useNavigate, useSearch } from "@tanstack/react-router";
import { FolderInput, type LucideIcon, Plus, Sparkles } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleSearch } from "#src/components/ui/window/module-search.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { CreationPage } from "./creation/creation-page.tsx";
import { AppLists } from "./list/app-lists.tsx";
import { useOpenGeneratedApp } from "./rail-apps.ts";

const ImportDialog = laterComponent(async () => (await import("./import/import-dialog.tsx")).ImportDialog);

/** The apps of the device, or a new one that is being made. */
export function AppsPage() {
  const { create, agent } = useSearch({ from: "/workspace/apps" });
  if (create === undefined) return <GeneratedAppList />;
  return <CreationPage session={agent === undefined ? undefined : { agentId: agent, id: create }} />;
}

function GeneratedAppList() {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  const [query, setQuery] = useState("");
  const create = () => void navigate({ to: "/workspace/apps", search: { create: "new" } });
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={<h1 className="text-small font-semibold">{t("apps:title")}</h1>}
        end={
          <div className="flex items-center gap-2">
            <ModuleSearch
              value={query}
              onValueChange={setQuery}
              placeholder={t("apps:search")}
              ariaLabel={t("apps:searchLabel")}
              clearLabel={t("apps:clearSearch")}
            />
            <NewApp onCreate={create} />
          </div>
        }
      />
      <div className="min-h-0 flex-1 overflow-x-hidden scroll-body">
        <AppLists query={query} onCreate={create} />
      </div>
    </ModuleFrame>
  );
}

type CreateMenuItemProps = { icon: LucideIcon; title: string; description: string };

const CreateMenuItem = ({ icon: Icon, title, description }: CreateMenuItemProps) => (
  <span className="flex items-center gap-3 py-1.5">
    <span className="grid size-9 place-items-center rounded-control bg-fill text-secondary">
      <Icon aria-hidden className="size-4" strokeWidth={1.75} />
    </span>
    <span className="grid">
      <span className="font-medium text-primary">{title}</span>
      <span className="text-footnote text-tertiary">{description}</span>
    </span>
  </span>
);

/** An agent makes one, or it comes as a file. */
function NewApp({ onCreate }: { onCreate: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  const input = useRef<HTMLInputElement>(null);
  const [file, setFile] = useState<File>();
  const { reload } = useNasAppCatalog();
  const open = useOpenGeneratedApp();
  const items = [
    {
      key: "agent",
      label: <CreateMenuItem icon={Sparkles} title={t("apps:create.agent")} description={t("apps:create.agentNote")} />,
      onClick: onCreate,
    },
    {
      key: "file",
      label: (
        <CreateMenuItem icon={FolderInput} title={t("apps:create.file")} description={t("apps:create.fileNote")} />
      ),
      onClick: () => input.current?.click(),
    },
  ];
  return (
    <>
      <Dropdown items={items} onSelect={() => {}} placement="bottomRight">
        <Button size="toolbar" data-titlebar-control="">
          <Plus aria-hidden className="size-4" strokeWidth={1.75} />
          {t("apps:newApp")}
        </Button>
      </Dropdown>
      <input
        ref={input}
        type="file"
        accept=".qapp"
        aria-label={t("apps:create.file")}
        hidden
        onChange={({ target }) => {
          setFile(target.files?.[0]);
          target.value = "";
        }}
      />
      {file && <ImportDialog file={file} onClose={() => setFile(undefined)} onOpen={open} reload={reload} />}
    </>
  );
}
