import { expect, test } from "vitest";
import { LocalTransportError } from "#src/services/local-server/index.ts";
import { savePerson } from "./edit-person.ts";

const cluster = { id: 7, name: "Ann", hidden: false, relationship: "", updated_at: 0 };
const linkOf = (name: string, revision: number) => ({
  voice_person: { id: 1, name, meeting_count: 1, snippet_count: 1 },
  face_person: { id: 7, name, photo_count: 4, hidden: false },
  revision,
});
const lost = new LocalTransportError("lost", "network_unreachable", "response_body", 0, true);

test("somebody with a voice gets name and relationship, whichever request is refused or loses its answer", async () => {
  let link = linkOf("Ann", 1);
  let relationship = "";
  const failures: Record<string, boolean> = { refused: true, lost: true };
  const fails = (how: string) => failures[how] === true && !(failures[how] = false);
  const client = {
    getVoiceFaceLinkByFace: async () => ({ link }),
    renameVoiceFaceLink: async ({ name, expected_revision }: { name: string; expected_revision: number }) => {
      if (expected_revision !== link.revision) throw new Error("changed elsewhere");
      link = linkOf(name, link.revision + 1);
      if (fails("lost")) throw lost;
      return { link };
    },
    updateFaceCluster: async (_id: number, changes: { relationship?: string }) => {
      if (fails("refused")) throw new Error("not now");
      relationship = changes.relationship ?? relationship;
    },
  };
  const shown = link;
  const save = async () =>
    savePerson(client, cluster, { name: "Anna", relationship: "friend" }, shown, {
      confirmRename: async () => true,
      isCurrent: () => true,
    });
  await expect(save()).rejects.toThrow("not now");
  expect(await save()).toEqual({ cluster: { ...cluster, name: "Anna", relationship: "friend" }, link });
  expect([link.voice_person.name, relationship]).toEqual(["Anna", "friend"]);
});
