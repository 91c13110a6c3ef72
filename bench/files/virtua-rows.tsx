import { createRoot } from "react-dom/client";
import { VList } from "virtua";

const rows = Array.from({ length: 100_000 }, (_, at) => `File ${at}.txt`);

createRoot(document.getElementById("root")!).render(
  <VList data={rows} itemSize={40} style={{ height: "100vh", width: 780 }}>
    {(name) => (
      <div role="row" style={{ height: 40 }}>
        {name}
      </div>
    )}
  </VList>,
);
