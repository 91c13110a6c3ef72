import { count, filledText, flag, optional, record, text, wholeList } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { VOICES } from "../people/faces.ts";
import { type Cluster, type Link, peopleOf } from "../people/people.ts";
import { notFound, ok, refusal } from "../replies.ts";

const CLUSTERS = "/api/v1/file/face/clusters";
const LINKS = "/api/v1/file/voice/identity-links";

type People = Awaited<ReturnType<typeof peopleOf>>;

function rowOf(people: People, { cover, id, name, relationship, hidden }: Cluster) {
  const faces = people.facesOf(id);
  const front = faces.find(({ ids }) => cover !== undefined && ids.includes(cover)) ?? faces[0];
  return {
    id,
    name,
    relationship,
    hidden,
    photo_count: faces.length,
    size: faces.length,
    updated_at: front?.takenAt ?? 0,
    ...(front && {
      cover_face_id: front.id,
      cover_file_id: front.fileId,
      cover_file_path: front.path,
      cover_bbox: front.boxes[0],
    }),
  };
}

const gone = notFound("no such person");

async function change(device: Device, id: string, work: (people: People, cluster: Cluster) => ReturnType<typeof ok>) {
  const people = await peopleOf(device);
  const cluster = people.find(id);
  return cluster ? work(people, cluster) : gone;
}

const voiceOf = (people: People, id: number) => {
  const seed = VOICES.find((one) => one.id === id);
  const { meeting_count = 0, snippet_count = 0 } = seed ?? {};
  return { id, name: people.voices.find((one) => one.id === id)?.name ?? "", meeting_count, snippet_count };
};

function linkRow(people: People, link: Link | undefined) {
  const cluster = link && people.find(link.face);
  if (!link || !cluster) return ok({ link: null, capability: "voice_face_identity.v1" });
  const face_person = { ...rowOf(people, cluster), name: link.name, base_name: cluster.name };
  const shown = { voice_person: voiceOf(people, link.voice), face_person, revision: link.revision };
  return ok({
    link: { ...shown, updated_at: new Date(link.updated).toISOString() },
    capability: "voice_face_identity.v1",
  });
}

const changedElsewhere = refusal(409, "the link has changed", { code: 97_030, type: "conflict" });
const pair = { voice_person_id: count, face_cluster_id: count };

/** People and pets, as the device found them in the pictures, and the voices that belong to them. */
export const peopleEndpoints: Endpoint[] = [
  endpoint("GET", CLUSTERS, noBody, async ({ query }, device) => {
    const people = await peopleOf(device);
    const type = query.get("type");
    const hidden = query.get("hidden");
    const rows = people.clusters
      .filter((one) => (!type || one.type === type) && (hidden === null || one.hidden === (hidden === "true")))
      .map((one) => rowOf(people, one))
      .toSorted((a, b) => b.photo_count - a.photo_count);
    const start = Number(query.get("offset")) || 0;
    return ok({ clusters: rows.slice(start, start + (Number(query.get("limit")) || rows.length)) });
  }),
  endpoint("GET", `${CLUSTERS}/:id/photos`, noBody, async ({ params, query }, device) => {
    const people = await peopleOf(device);
    if (!people.find(params.id)) return gone;
    const faces = people.facesOf(Number(params.id)).slice(0, Number(query.get("limit")) || 200);
    const photos = faces.map(({ id, fileId, path, name, takenAt, boxes }) => ({
      face_id: id,
      file_id: fileId,
      path,
      name,
      taken_at: takenAt,
      face_bboxes: boxes,
    }));
    return ok({ cluster_id: Number(params.id), photos });
  }),
  endpoint(
    "PATCH",
    `${CLUSTERS}/:id`,
    record({
      name: optional(text(200)),
      relationship: optional(text(200)),
      hidden: optional(flag),
      cover_face_id: optional(count),
    }),
    ({ params, body: { cover_face_id, ...body } }, device) =>
      change(device, params.id, (people, cluster) => {
        const isTaken = people.clusters.some((one) => one.id !== cluster.id && one.relationship === "self");
        if (body.relationship === "self" && isTaken)
          return refusal(409, "", { code: 60_400, data: { reason: "relationship_self_taken" } });
        Object.assign(cluster, body, cover_face_id !== undefined && { cover: cover_face_id });
        people.changed();
        return ok(rowOf(people, cluster));
      }),
  ),
  endpoint("POST", `${CLUSTERS}/:id/merge`, record({ source_ids: wholeList(count) }), ({ params, body }, device) =>
    change(device, params.id, (people, { id }) => {
      for (const source of body.source_ids) if (source !== id && people.find(source)) people.merge(source, id);
      people.changed();
      return ok({ id });
    }),
  ),
  endpoint(
    "PUT",
    `${CLUSTERS}/:id/photos/reassign`,
    record({ face_ids: wholeList(count), target_id: optional(count), name: optional(text(200)) }),
    ({ params, body }, device) =>
      change(device, params.id, (people, cluster) => {
        const target =
          body.target_id === undefined ? people.make(cluster.type, body.name ?? "") : people.find(body.target_id);
        if (!target || target.type !== cluster.type) return gone;
        const wanted = new Set(body.face_ids);
        for (const face of people.facesOf(cluster.id)) if (wanted.has(face.id)) people.move(face, target.id);
        people.changed();
        return ok({ id: target.id });
      }),
  ),

  endpoint("GET", LINKS, noBody, async ({ query }, device) => {
    const people = await peopleOf(device);
    const [voice, face] = [Number(query.get("voice_person_id")), Number(query.get("face_cluster_id"))];
    return linkRow(
      people,
      people.links.find((one) => one.voice === voice || one.face === face),
    );
  }),
  endpoint("GET", `${LINKS}/face-labels`, noBody, async ({ query }, device) => {
    const wanted = new Set((query.get("cluster_ids") ?? "").split(",").map(Number));
    const { links } = await peopleOf(device);
    return ok({
      labels: Object.fromEntries(links.filter(({ face }) => wanted.has(face)).map((one) => [one.face, one.name])),
    });
  }),
  endpoint("GET", `${LINKS}/face-candidates`, noBody, async ({ query }, device) => {
    const people = await peopleOf(device);
    const wanted = (query.get("q") ?? "").toLowerCase();
    const rows = people.clusters
      .filter(({ type, name, hidden }) => type === "human" && !hidden && name.toLowerCase().includes(wanted))
      .map((one) => {
        const link = people.links.find(({ face }) => face === one.id);
        return { ...rowOf(people, one), ...(link && { linked_voice_person_id: link.voice }) };
      });
    return ok({ people: rows, create_capability: "identity.voice_face_create_link.v1" });
  }),
  endpoint("GET", `${LINKS}/voice-candidates`, noBody, async ({ query }, device) => {
    const people = await peopleOf(device);
    const wanted = (query.get("q") ?? "").toLowerCase();
    const rows = people.voices
      .filter(({ name }) => name.toLowerCase().includes(wanted))
      .map(({ id }) => {
        const link = people.links.find(({ voice }) => voice === id);
        return { ...voiceOf(people, id), ...(link && { linked_face_cluster_id: link.face }) };
      });
    return ok({ people: rows });
  }),
  endpoint(
    "PUT",
    LINKS,
    record({ ...pair, canonical_name: filledText(50), expected_revision: optional(count) }),
    async ({ body: { voice_person_id: voice, face_cluster_id: face, canonical_name, expected_revision } }, device) => {
      const people = await peopleOf(device);
      const before = people.links.findIndex((one) => one.voice === voice || one.face === face);
      if (before >= 0 && people.links[before]?.revision !== expected_revision) return changedElsewhere;
      if (before >= 0) people.links.splice(before, 1);
      const link = {
        voice,
        face,
        name: canonical_name,
        revision: (expected_revision ?? 0) + 1,
        updated: device.world.now(),
      };
      people.links.push(link);
      rename(people, link);
      people.changed();
      return linkRow(people, link);
    },
  ),
  endpoint(
    "PATCH",
    LINKS,
    record({ ...pair, name: filledText(50), expected_revision: count }),
    async ({ body }, device) => {
      const people = await peopleOf(device);
      const link = linkOf(people, body);
      if (link?.revision !== body.expected_revision) return changedElsewhere;
      Object.assign(link, { name: body.name, revision: link.revision + 1, updated: device.world.now() });
      rename(people, link);
      people.changed();
      return linkRow(people, link);
    },
  ),
  endpoint("DELETE", LINKS, noBody, async ({ query }, device) => {
    const people = await peopleOf(device);
    const asked = (name: string) => Number(query.get(name));
    const link = linkOf(people, {
      voice_person_id: asked("voice_person_id"),
      face_cluster_id: asked("face_cluster_id"),
    });
    if (!link || link.revision !== asked("expected_revision")) return changedElsewhere;
    people.links.splice(people.links.indexOf(link), 1);
    people.changed();
    return ok();
  }),
];

const linkOf = (
  people: People,
  { voice_person_id, face_cluster_id }: { voice_person_id: number; face_cluster_id: number },
) => people.links.find(({ voice, face }) => voice === voice_person_id && face === face_cluster_id);

/** One name for both. */
function rename(people: People, { voice, face, name }: Link) {
  const person = people.voices.find(({ id }) => id === voice);
  const cluster = people.find(face);
  if (person) person.name = name;
  if (cluster) cluster.name = name;
}
