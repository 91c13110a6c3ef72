import { createRoot } from "react-dom/client";
import { FileType } from "#shared/device-files.ts";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useTreeRows } from "#src/components/workspace/files/library/library-rows.ts";
import { ContextTree } from "#src/components/workspace/files/library/tree/context-tree.tsx";
import type { TreeSection } from "#src/services/device-files/roots.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { applyPage, emptyTreePage } from "#src/stores/context-library/tree-page.ts";
import "#src/styles.css";

const ROWS = 10_000;
const root = {
  key: "user",
  kind: "user",
  path: "/user",
  label: "My files",
  readOnly: false,
  consentRequired: false,
} as const;
const sections: TreeSection[] = [{ id: "user", roots: [root], notes: [] }];
const entry = (path: string, isFolder: boolean) => ({
  path,
  filename: path.slice(path.lastIndexOf("/") + 1),
  is_dir: isFolder,
  size: 0,
  file_type: isFolder ? FileType.Dir : FileType.Document,
  created_at: 0,
  updated_at: 0,
});
const page = (content: ReturnType<typeof entry>[]) => applyPage(emptyTreePage, 1, { content, total: content.length });
useContextTreeStore.setState({
  roots: [root],
  expanded: { "/user": true },
  nodes: new Map([
    ["/user", page([entry("/user/many", true)])],
    ["/user/many", page(Array.from({ length: ROWS }, (_, at) => entry(`/user/many/File ${at}.txt`, false)))],
  ]),
});

const nothing = () => {};
const none = () => [];

function Page() {
  const rows = useTreeRows({ sections });
  const { selected, selection } = useContextTreeStore();
  return (
    <main style={{ display: "flex", flexDirection: "column", height: "100vh", width: 300 }}>
      <ContextTree
        rows={rows}
        label="Files"
        client={null}
        selected={selected}
        selection={selection}
        systemView={null}
        isChoosing={false}
        selectionMode={false}
        onSelectNode={nothing}
        onToggleNode={nothing}
        onCheckNode={nothing}
        onEnsureLoaded={nothing}
        onLoadMore={nothing}
        onRetry={nothing}
        onOpenSystemView={nothing}
        menuOf={none}
      />
    </main>
  );
}

const drawn = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

/** Opens the folder and closes it again, so many times. */
Object.assign(globalThis, {
  openFolder: async (times: number) => {
    for (let at = 0; at < times * 2; at++) {
      useContextTreeStore.getState().toggleExpand("/user/many");
      await drawn();
    }
  },
});

createRoot(document.getElementById("root")!).render(
  <KitProvider deviceOnline>
    <Page />
  </KitProvider>,
);
