import { RouterProvider } from "@tanstack/react-router";
import { createRoot } from "react-dom/client";
import { KitProvider } from "./components/ui/kit-provider.tsx";
import { createPageRouter } from "./routes/router.ts";
import "./styles.css";

const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <KitProvider>
      <RouterProvider router={createPageRouter()} />
    </KitProvider>,
  );
}
