import { type Link, linksXml, OFFICE, officePackage, xml } from "./package.ts";

const DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main";
const SLIDES = "http://schemas.openxmlformats.org/presentationml/2006/main";
const CHART = "http://schemas.openxmlformats.org/drawingml/2006/chart";
const names = `xmlns:a="${DRAWING}" xmlns:p="${SLIDES}" xmlns:r="${OFFICE}"`;

export type Slide = {
  title: string;
  lines?: readonly string[];
  /** Bars, each with its name. */
  chart?: Record<string, number>;
  /** Names the bubbles of such a chart. */
  bubbles?: string;
  /** A picture that lies elsewhere. */
  outsidePicture?: string;
  /** The colour of the ground, as six hexadecimal digits. */
  ground?: string;
};

const GROUP = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>';
const place = (x: number, y: number, w: number, h: number, name = "a") =>
  `<${name}:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${w}" cy="${h}"/></${name}:xfrm>`;

/** The looks of all text in a paragraph stand at the paragraph, as some programs write them. */
function textBox(id: number, lines: readonly string[], size: number, y: number, colour: string): string {
  const looks = `<a:pPr><a:defRPr sz="${size}"><a:solidFill><a:srgbClr val="${colour}"/></a:solidFill></a:defRPr></a:pPr>`;
  const paragraphs = lines.map((line) => `<a:p>${looks}<a:r><a:t>${xml(line)}</a:t></a:r></a:p>`).join("");
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Text ${id}"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr>${place(600000, y, 10800000, 900000 * lines.length)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr wrap="square"/><a:lstStyle/>${paragraphs}</p:txBody></p:sp>`;
}

function chartXml(bars: Record<string, number>): string {
  const points = (all: readonly (string | number)[]) =>
    `<c:ptCount val="${all.length}"/>${all.map((value, at) => `<c:pt idx="${at}"><c:v>${value}</c:v></c:pt>`).join("")}`;
  return `<c:chartSpace xmlns:c="${CHART}" xmlns:a="${DRAWING}"><c:chart><c:plotArea><c:layout/><c:barChart><c:barDir val="col"/><c:grouping val="clustered"/><c:ser><c:idx val="0"/><c:order val="0"/><c:cat><c:strRef><c:f>A</c:f><c:strCache>${points(Object.keys(bars))}</c:strCache></c:strRef></c:cat><c:val><c:numRef><c:f>B</c:f><c:numCache><c:formatCode>General</c:formatCode>${points(Object.values(bars))}</c:numCache></c:numRef></c:val></c:ser><c:axId val="1"/><c:axId val="2"/></c:barChart><c:catAx><c:axId val="1"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:axPos val="b"/><c:crossAx val="2"/></c:catAx><c:valAx><c:axId val="2"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:axPos val="l"/><c:crossAx val="1"/></c:valAx></c:plotArea></c:chart></c:chartSpace>`;
}

function bubblesXml(name: string): string {
  const numbers = (tag: string, value: number) =>
    `<c:${tag}><c:numLit><c:ptCount val="1"/><c:pt idx="0"><c:v>${value}</c:v></c:pt></c:numLit></c:${tag}>`;
  const named = `<c:tx><c:strRef><c:f>A</c:f><c:strCache><c:ptCount val="1"/><c:pt idx="0"><c:v>${xml(name)}</c:v></c:pt></c:strCache></c:strRef></c:tx>`;
  const axis = (id: number, side: string, other: number) =>
    `<c:valAx><c:axId val="${id}"/><c:scaling/><c:delete val="0"/><c:axPos val="${side}"/><c:crossAx val="${other}"/></c:valAx>`;
  return `<c:chartSpace xmlns:c="${CHART}" xmlns:a="${DRAWING}"><c:chart><c:plotArea><c:layout/><c:bubbleChart><c:ser><c:idx val="0"/><c:order val="0"/>${named}${numbers("xVal", 5)}${numbers("yVal", 5)}${numbers("bubbleSize", 9)}</c:ser><c:axId val="1"/><c:axId val="2"/></c:bubbleChart>${axis(1, "b", 2)}${axis(2, "l", 1)}</c:plotArea></c:chart></c:chartSpace>`;
}

const LAYOUT = "ppt/slideLayouts/slideLayout1.xml";
const MASTER = "ppt/slideMasters/slideMaster1.xml";
const THEME = "ppt/theme/theme1.xml";
const colours = { dk1: "1A2225", lt1: "FFFFFF", dk2: "14586C", lt2: "F2F1ED", accent1: "14586C", accent2: "F0AC36" };
const theme = `<a:theme xmlns:a="${DRAWING}" name="Plain"><a:themeElements><a:clrScheme name="Plain">${Object.entries({
  ...colours,
  accent3: "1F6B41",
  accent4: "8A5600",
  accent5: "215DA5",
  accent6: "B63325",
  hlink: "0A5F75",
  folHlink: "0A5F75",
})
  .map(([name, value]) => `<a:${name}><a:srgbClr val="${value}"/></a:${name}>`)
  .join(
    "",
  )}</a:clrScheme><a:fontScheme name="Plain"><a:majorFont><a:latin typeface="Arial"/></a:majorFont><a:minorFont><a:latin typeface="Arial"/></a:minorFont></a:fontScheme><a:fmtScheme name="Plain"><a:fillStyleLst/><a:lnStyleLst/><a:effectStyleLst/><a:bgFillStyleLst/></a:fmtScheme></a:themeElements></a:theme>`;

/** A presentation, 16 to 9. */
export function deckOf(slides: readonly Slide[]): Uint8Array {
  const parts: Record<string, string> = {
    [THEME]: theme,
    [MASTER]: `<p:sldMaster ${names}><p:cSld><p:spTree>${GROUP}</p:spTree></p:cSld><p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/><p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>`,
    "ppt/slideMasters/_rels/slideMaster1.xml.rels": linksXml([
      { id: "rId1", type: "slideLayout", target: "../slideLayouts/slideLayout1.xml" },
      { id: "rId2", type: "theme", target: "../theme/theme1.xml" },
    ]),
    [LAYOUT]: `<p:sldLayout ${names}><p:cSld><p:spTree>${GROUP}</p:spTree></p:cSld></p:sldLayout>`,
    "ppt/slideLayouts/_rels/slideLayout1.xml.rels": linksXml([
      { id: "rId1", type: "slideMaster", target: "../slideMasters/slideMaster1.xml" },
    ]),
  };
  const types: Record<string, string> = {
    "ppt/presentation.xml": "presentationml.presentation.main",
    [MASTER]: "presentationml.slideMaster",
    [LAYOUT]: "presentationml.slideLayout",
    [THEME]: "theme",
  };
  const links: Link[] = [{ id: "rId1", type: "slideMaster", target: "slideMasters/slideMaster1.xml" }];
  for (const [at, { title, lines = [], chart, bubbles, outsidePicture, ground }] of slides.entries()) {
    const number = at + 1;
    const own: Link[] = [{ id: "rId1", type: "slideLayout", target: "../slideLayouts/slideLayout1.xml" }];
    const colour = ground ? "FFFFFF" : "1A2225";
    const shapes = [
      textBox(2, [title], 3600, 500000, colour),
      lines.length ? textBox(3, lines, 2000, 1700000, colour) : "",
    ];
    if (chart || bubbles) {
      own.push({ id: "rId2", type: "chart", target: `../charts/chart${number}.xml` });
      parts[`ppt/charts/chart${number}.xml`] = bubbles ? bubblesXml(bubbles) : chartXml(chart ?? {});
      types[`ppt/charts/chart${number}.xml`] = "drawingml.chart";
      shapes.push(
        `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="4" name="Chart"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>${place(600000, 2600000, 10800000, 3800000, "p")}<a:graphic><a:graphicData uri="${CHART}"><c:chart xmlns:c="${CHART}" r:id="rId2"/></a:graphicData></a:graphic></p:graphicFrame>`,
      );
    }
    if (outsidePicture) {
      own.push({ id: "rId3", type: "image", target: outsidePicture, isOutside: true });
      shapes.push(
        `<p:pic><p:nvPicPr><p:cNvPr id="5" name="Picture"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId3" r:link="rId3"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr>${place(600000, 4000000, 2000000, 2000000)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`,
      );
    }
    const back = ground
      ? `<p:bg><p:bgPr><a:solidFill><a:srgbClr val="${ground}"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>`
      : "";
    parts[`ppt/slides/slide${number}.xml`] =
      `<p:sld ${names}><p:cSld>${back}<p:spTree>${GROUP}${shapes.join("")}</p:spTree></p:cSld></p:sld>`;
    parts[`ppt/slides/_rels/slide${number}.xml.rels`] = linksXml(own);
    types[`ppt/slides/slide${number}.xml`] = "presentationml.slide";
    links.push({ id: `rId${number + 1}`, type: "slide", target: `slides/slide${number}.xml` });
  }
  const list = slides.map((_, at) => `<p:sldId id="${256 + at}" r:id="rId${at + 2}"/>`).join("");
  parts["ppt/presentation.xml"] =
    `<p:presentation ${names}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst><p:sldIdLst>${list}</p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/><p:notesSz cx="6858000" cy="9144000"/></p:presentation>`;
  parts["ppt/_rels/presentation.xml.rels"] = linksXml(links);
  return officePackage("ppt/presentation.xml", types, parts);
}
