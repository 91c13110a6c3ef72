import type { MonitorScreen } from "./kinds.ts";

// Pictures for screens that are two fingers wide: shapes and colours that one tells apart from across the room.

export const CELL = { width: 128, height: 72 } as const;
export const MONITOR_FRAMES = 8;
const colours = {
  paper: "#F4F1E8",
  line: "#C9C5B8",
  ink: "#3B474D",
  dark: "#1F2B31",
  petrol: "#14586C",
  lagoon: "#418696",
  mist: "#AFCBCF",
  amber: "#F0AC36",
  straw: "#F2DCA0",
  clay: "#BD6E52",
} as const;
/** What one tells each screen by from afar. */
const accents: Readonly<Record<MonitorScreen, string>> = {
  standby: "#6FA8FF",
  thinking: "#A88BFA",
  workflow: "#7D9BEF",
  documents: "#F2A65A",
  browser: "#6FA8FF",
  terminal: "#5CC878",
  media: "#E67A9E",
  replying: "#55C4D8",
  clarify: "#F4C95D",
  done: "#5CC878",
  error: "#E85D68",
  "neon-racer": "#35F2FF",
  "star-raider": "#FF4FD8",
};
type Colour = keyof typeof colours | "accent";

interface Brush {
  fill(colour: Colour): void;
  box(colour: Colour, x: number, y: number, width: number, height: number, round?: number): void;
  dot(colour: Colour, x: number, y: number, radius: number): void;
  line(colour: Colour, width: number, ...points: readonly (readonly [x: number, y: number])[]): void;
  text(colour: Colour, text: string, x: number, y: number, size: number): void;
}
const rows = [68, 92, 54, 80, 62, 88, 46, 74];

/** Each picture at one of its moments. */
const painters: Readonly<Record<MonitorScreen, (brush: Brush, frame: number) => void>> = {
  standby(brush) {
    brush.fill("paper");
    brush.box("accent", 0, 67, 128, 5);
  },
  thinking(brush, frame) {
    brush.fill("accent");
    for (const at of [0, 1, 2])
      brush.dot(frame % 4 === at ? "paper" : "dark", 36 + at * 28, 36, frame % 4 === at ? 11 : 8);
  },
  workflow(brush, frame) {
    brush.fill("paper");
    brush.line("accent", 6, [22, 36], [106, 36]);
    for (const at of [0, 1, 2, 3]) brush.box(at <= frame / 2 ? "accent" : "line", 9 + at * 30, 20, 23, 32, 5);
  },
  documents(brush, frame) {
    brush.fill("accent");
    brush.box("paper", 22, 6, 84, 66, 3);
    for (let row = 0; row < 5; row++) {
      const isLast = row === Math.floor(frame / 2) + 1;
      if (row > frame / 2 + 1) break;
      brush.box("ink", 32, 16 + row * 11, isLast ? 20 + (frame % 2) * 24 : rows[row]! * 0.7, 5, 2);
    }
  },
  browser(brush, frame) {
    brush.fill("paper");
    brush.box("straw", 10, 22 - (frame % 4) * 2, 46, 32, 3);
    for (let row = 0; row < 4; row++) brush.box("line", 66, 24 + row * 12 - (frame % 4) * 2, rows[row]! * 0.55, 6, 2);
    brush.box("accent", 0, 0, 128, 20);
    brush.box("paper", 30, 6, 88, 9, 4);
  },
  terminal(brush, frame) {
    brush.fill("dark");
    for (let row = 0; row < 6; row++)
      brush.box(
        row === 5 ? "amber" : "accent",
        10,
        8 + row * 10,
        rows[(row + frame) % 8]! * (row === 5 ? 0.3 : 0.9),
        5,
        2,
      );
  },
  media(brush, frame) {
    brush.fill("dark");
    brush.box("accent", 14, 8, 100, 48, 3);
    brush.dot("straw", 88, 22, 9);
    brush.line("petrol", 12, [22, 50], [52, 30], [78, 50], [98, 38], [108, 50]);
    brush.box("ink", 14, 62, 100, 4, 2);
    brush.box("amber", 14, 62, 12 + frame * 12, 4, 2);
  },
  replying(brush, frame) {
    brush.fill("paper");
    brush.box("mist", 52, 8, 64, 18, 8);
    brush.box("accent", 12, 34, 40 + frame * 8, 28, 10);
    for (const at of [0, 1, 2]) brush.dot("paper", 26 + at * 13, 48, frame % 3 === at ? 5 : 3.5);
  },
  clarify(brush, frame) {
    brush.fill("accent");
    brush.text("ink", "?", 64, 38, frame % 4 < 2 ? 62 : 54);
  },
  done(brush) {
    brush.fill("accent");
    brush.line("paper", 11, [40, 38], [57, 53], [90, 20]);
  },
  error(brush, frame) {
    brush.fill("accent");
    brush.line("paper", 11, [64, 14], [64, 40]);
    brush.dot("paper", 64, 56, frame % 4 < 2 ? 7 : 5.5);
  },
  "neon-racer"(brush, frame) {
    brush.fill("dark");
    brush.box("clay", 0, 0, 128, 28);
    brush.dot("straw", 64, 28, 15);
    brush.box("dark", 0, 28, 128, 44);
    brush.line("accent", 4, [56, 30], [8, 72]);
    brush.line("accent", 4, [72, 30], [120, 72]);
    for (const far of [0, 1, 2]) {
      const near = ((frame / 8 + far / 3) % 1) ** 2;
      brush.box("paper", 64 - near * 3, 30 + near * 40, 1 + near * 6, 2 + near * 9);
    }
    brush.box("amber", 46 + Math.sin((frame / 8) * Math.PI * 2) * 18, 56, 26, 11, 4);
  },
  "star-raider"(brush, frame) {
    brush.fill("dark");
    for (let star = 0; star < 14; star++)
      brush.dot("mist", (star * 37) % 128, (star * 23 + frame * 9) % 72, star % 3 ? 1.2 : 2);
    for (const at of [0, 1, 2]) brush.box("accent", 22 + at * 32 + (frame % 4) * 3, 12 + (at % 2) * 12, 16, 9, 4);
    brush.line("amber", 3, [64, 52 - (frame % 4) * 10], [64, 46 - (frame % 4) * 10]);
    brush.line("lagoon", 9, [54, 64], [64, 54], [74, 64]);
  },
};

/** Paints one moment of a screen into its cell. */
export function paintScreen(
  context: CanvasRenderingContext2D,
  screen: MonitorScreen,
  frame: number,
  left: number,
  top: number,
): void {
  const { width, height } = CELL;
  context.save();
  context.beginPath();
  context.rect(left, top, width, height);
  context.clip();
  context.translate(left, top);
  const hexOf = (colour: Colour) => (colour === "accent" ? accents[screen] : colours[colour]);
  const fill = (colour: Colour) => {
    context.fillStyle = hexOf(colour);
  };
  painters[screen](
    {
      fill(colour) {
        fill(colour);
        context.fillRect(0, 0, width, height);
      },
      box(colour, x, y, wide, high, round = 0) {
        fill(colour);
        context.beginPath();
        context.roundRect(x, y, wide, high, round);
        context.fill();
      },
      dot(colour, x, y, radius) {
        fill(colour);
        context.beginPath();
        context.arc(x, y, radius, 0, 2 * Math.PI);
        context.fill();
      },
      line(colour, thick, ...points) {
        Object.assign(context, {
          strokeStyle: hexOf(colour),
          lineWidth: thick,
          lineCap: "round",
          lineJoin: "round",
        });
        context.beginPath();
        for (const [x, y] of points) context.lineTo(x, y);
        context.stroke();
      },
      text(colour, words, x, y, size) {
        fill(colour);
        Object.assign(context, {
          font: `700 ${size}px ui-sans-serif, system-ui, sans-serif`,
          textAlign: "center",
          textBaseline: "middle",
        });
        context.fillText(words, x, y);
      },
    },
    frame,
  );
  context.restore();
}
