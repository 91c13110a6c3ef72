import { Check } from "lucide-react";

export const SuccessMark = () => (
  <span aria-hidden className="grid size-12 place-items-center rounded-full bg-success-soft text-success">
    <Check className="size-6" />
  </span>
);
