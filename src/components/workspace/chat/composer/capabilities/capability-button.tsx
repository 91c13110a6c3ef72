import { Blocks } from "lucide-react";
import { useState } from "react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { ToolButton } from "../tool-button.tsx";
import type { CapabilityPickerProps } from "./capability-picker.tsx";

const ChatCapabilityPicker = laterComponent(
  async () => (await import("./capability-picker.tsx")).ChatCapabilityPicker,
  <div className="h-18" />,
);

type CapabilityButtonProps = Omit<CapabilityPickerProps, "onDone"> & {
  landing: boolean;
  focusEditor: () => void;
};

/** Opens what the agent can be given for a message: skills, and the user's accounts elsewhere. */
export function CapabilityButton({ landing, focusEditor, ...picker }: CapabilityButtonProps) {
  const { t } = useTranslation("chat");
  const [open, setOpen] = useState(false);
  return (
    <AnchoredPopover
      open={open}
      onOpenChange={setOpen}
      trigger={
        <ToolButton
          label={t("capabilities.title")}
          aria-haspopup="menu"
          aria-expanded={open}
          className="aria-expanded:bg-fill"
          onClick={() => setOpen(!open)}
        >
          <Blocks />
        </ToolButton>
      }
      placement={landing ? "bottomLeft" : "topLeft"}
      gap={8}
      trackAnchor
      contentClassName="w-56 overflow-visible"
    >
      <ChatCapabilityPicker
        {...picker}
        onDone={() => {
          setOpen(false);
          focusEditor();
        }}
      />
    </AnchoredPopover>
  );
}
