import { create } from "zustand";

/** Whether the user is about to tell support something. */
export const useFeedbackDialog = create<{ open: boolean }>(() => ({ open: false }));

export const openFeedback = (): void => useFeedbackDialog.setState({ open: true });
export const closeFeedback = (): void => useFeedbackDialog.setState({ open: false });
