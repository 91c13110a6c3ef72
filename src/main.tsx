import { RouterProvider } from "@tanstack/react-router";
import { createRoot } from "react-dom/client";
import { createPageRouter } from "./routes/router.ts";
import "./styles.css";

const root = document.getElementById("root");
if (root) createRoot(root).render(<RouterProvider router={createPageRouter()} />);
