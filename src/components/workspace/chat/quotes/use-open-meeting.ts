import { useRouter } from "@tanstack/react-router";

/** Leads to the page of a meeting. Undefined in windows that have none, such as that of a single chat. */
export function useOpenMeeting(): ((meetingId: string) => void) | undefined {
  const router = useRouter({ warn: false }) as ReturnType<typeof useRouter> | undefined;
  if (!router?.state.location.pathname.startsWith("/workspace")) return undefined;
  return (meetingId) => void router.navigate({ to: "/workspace/meetings", search: { meetingId } });
}
