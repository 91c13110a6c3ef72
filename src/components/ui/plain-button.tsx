import type { ComponentProps } from "react";
import { useHeldFocus } from "./overlay/use-held-focus.ts";

/** A button with looks of its own that can be disabled by its own press: it keeps the focus then. */
export const PlainButton = (props: ComponentProps<"button">) => <button type="button" {...useHeldFocus(props)} />;
