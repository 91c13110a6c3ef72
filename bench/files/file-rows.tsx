import { createRoot } from "react-dom/client";
import { FileType } from "#shared/device-files.ts";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { FileRow } from "#src/components/workspace/files/hub/entry.tsx";
import { FileSurface } from "#src/components/workspace/files/hub/file-surface.tsx";
import { useFileSelection } from "#src/components/workspace/files/hub/use-selection.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import "#src/styles.css";

const rows = Array.from({ length: 100_000 }, (_, at) => ({
  path: `/user/many/File ${at}.txt`,
  filename: `File ${at}.txt`,
  is_dir: false,
  size: at,
  file_type: FileType.Document,
  created_at: at,
  updated_at: at,
}));
const list = { name: "", order: "", asked: "", total: rows.length, rowAt: (index: number) => rows[index] };
const nothing = () => {};
const client = createLocalServerClient("http://127.0.0.1:9", "none");

function Page() {
  const selection = useFileSelection(list);
  return (
    <main style={{ display: "flex", flexDirection: "column", height: "100vh", width: 780 }}>
      <FileSurface
        label="Files"
        {...list}
        isGrid={false}
        selection={selection}
        onView={nothing}
        onOpen={nothing}
        menuOf={() => []}
        onDragStart={nothing}
        dropFolderOf={() => undefined}
        onDrop={nothing}
        renderEntry={(item, state) => <FileRow item={item} client={client} tagsOf={() => []} {...state} />}
      />
    </main>
  );
}

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <Page />
  </KitProvider>,
);
