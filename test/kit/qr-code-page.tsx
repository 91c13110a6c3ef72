import { createRoot } from "react-dom/client";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { QrCode } from "#src/components/ui/qr-code.tsx";
import "#src/styles.css";

const texts = JSON.parse(decodeURIComponent(location.hash.slice(1))) as string[];

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <div className="flex flex-col gap-4 bg-canvas p-6">
      {texts.map((text, at) => (
        <QrCode key={text} text={text} label={`Code ${at}`} />
      ))}
    </div>
  </KitProvider>,
);
