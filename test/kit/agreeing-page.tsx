import { useState } from "react";
import { createRoot } from "react-dom/client";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import "#src/styles.css";

/** Whatever is agreed to gives way to the next question, in the same place. */
function Questions() {
  const [at, setAt] = useState(0);
  const [price, setPrice] = useState(20);
  const [agreed, setAgreed] = useState<string[]>([]);
  return (
    <div className="flex flex-col items-start gap-4 bg-canvas p-6">
      {at === 0 ? (
        <Button onClick={() => setAt(1)}>Begin</Button>
      ) : (
        <AgreeButton
          key={at}
          question={`${price}`}
          onClick={() => {
            setAgreed([...agreed, `${at} for ${price}`]);
            setAt(at + 1);
          }}
        >
          Pay
        </AgreeButton>
      )}
      <Button variant="outline" onClick={() => setPrice(1020)}>
        Dearer
      </Button>
      <output>{agreed.join()}</output>
    </div>
  );
}

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <Questions />
  </KitProvider>,
);
