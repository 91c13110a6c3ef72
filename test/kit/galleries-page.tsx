import { createMemoryHistory, createRootRoute, createRouter, RouterProvider } from "@tanstack/react-router";
import { createRoot } from "react-dom/client";
import { Specimens } from "#src/components/dev/design-system/specimens.tsx";
import { DialogGallery } from "#src/components/dev/dialogs.tsx";
import { DocumentGallery } from "#src/components/dev/documents.tsx";
import { NoticeGallery } from "#src/components/dev/notices.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { ChatFixtures } from "#src/components/workspace/chat/dev/fixtures/chat-fixtures.tsx";
import { ChatGallery } from "#src/components/workspace/chat/dev/gallery/chat-gallery.tsx";
import { initTheme } from "#src/utils/theme/index.ts";
import { ThemeProvider } from "#src/utils/theme/theme-provider.tsx";
import "#src/styles.css";

const galleries = new Map([
  ["kit", Specimens],
  ["notices", NoticeGallery],
  ["dialogs", DialogGallery],
  ["documents", DocumentGallery],
  ["chat", ChatGallery],
  ["fixtures", ChatFixtures],
]);

initTheme();
const Gallery = galleries.get(location.search.slice(1)) ?? Specimens;
const component = () => (
  <ThemeProvider>
    <KitProvider deviceOnline>
      <Gallery />
    </KitProvider>
  </ThemeProvider>
);
const history = createMemoryHistory({ initialEntries: ["/"] });
const router = createRouter({ routeTree: createRootRoute({ component }), history });
createRoot(document.getElementById("root")!).render(<RouterProvider router={router as never} />);
