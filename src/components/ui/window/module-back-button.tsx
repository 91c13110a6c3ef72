import { ArrowLeft } from "lucide-react";
import { Button, type ButtonProps } from "../button.tsx";
import { cn } from "../class-names.ts";

type ModuleBackButtonProps = Omit<ButtonProps, "variant" | "size"> & { "aria-label": string };

/** The way back at the start of a module's bar. Its sign, not its button, stands on the page's left edge. */
export const ModuleBackButton = ({ className, children = <ArrowLeft />, ...props }: ModuleBackButtonProps) => (
  <Button variant="ghost" size="toolbar-icon" className={cn("-ms-3", className)} data-titlebar-control="" {...props}>
    {children}
  </Button>
);
