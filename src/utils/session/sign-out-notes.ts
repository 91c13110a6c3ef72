/** What a feature has running that a sign-out would interrupt, in a sentence for the question; nothing otherwise. */
type Note = () => string | undefined;

const notes = new Set<Note>();

/** The question before a sign-out says more than it knows: features rank above it and bring their own sentences. */
export const signOutNotes = {
  add(note: Note): () => void {
    notes.add(note);
    return () => void notes.delete(note);
  },
  all: (): string[] => [...notes].flatMap((note) => note() ?? []),
};
