/** The light over the lake: sky above and at the horizon, sun, hills, water. */
type Light = [above: string, horizon: string, sun: string, hills: string, water: string];

const LIGHTS: Record<string, Light> = {
  "first-light.svg": ["#31435c", "#e9a27c", "#ffe3bd", "#27364a", "#7d7787"],
  "jetty-morning.svg": ["#7fb2cf", "#e6efe9", "#fff8e2", "#3f6a5c", "#86b3bd"],
  "noon.svg": ["#4d9ed0", "#cfe7ee", "#ffffff", "#4d7f4f", "#4f93ad"],
  "before-the-rain.svg": ["#65727c", "#c3c7c3", "#dcdcd4", "#46544f", "#7a8b90"],
  "mia-and-the-boat.svg": ["#88b6d2", "#f4e2c4", "#fff1c9", "#547a55", "#79a9a8"],
  "last-evening.svg": ["#3a3d6b", "#f08a5d", "#ffd08a", "#2a2846", "#94667c"],
};

const hills = (height: number, shift: number) =>
  Array.from({ length: 13 }, (_, at) => {
    const rise = Math.sin(at * 1.7 + shift) * 26 + Math.sin(at * 0.6 + shift * 2) * 38;
    return `L${at * 50} ${Math.round(height - Math.abs(rise))}`;
  }).join(" ");

function draw([above, horizon, sun, hill, water]: Light, at: number): string {
  const ripples = Array.from({ length: 16 }, (_, row) => {
    const [x, y] = [((row * 137 + at * 71) % 460) + 20, 282 + row * 9];
    return `<path d="M${x} ${y}h${40 + ((row * 53) % 90)}" stroke="${sun}" stroke-width="2" opacity=".35"/>`;
  });
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 600 430" width="1200" height="860">',
    `<linearGradient id="s" x2="0" y2="1"><stop stop-color="${above}"/><stop offset="1" stop-color="${horizon}"/></linearGradient>`,
    `<path fill="url(#s)" d="M0 0h600v270H0z"/><circle cx="${120 + at * 70}" cy="${190 - ((at * 47) % 120)}" r="26" fill="${sun}"/>`,
    `<path fill="${hill}" opacity=".55" d="M0 270 ${hills(236, at)} V270z"/>`,
    `<path fill="${hill}" d="M0 270 ${hills(262, at + 2)} V270z"/>`,
    `<path fill="${water}" d="M0 268h600v162H0z"/>`,
    ...ripples,
    "</svg>",
  ].join("");
}

export const LAKE_FOLDER = "/data/user/Photos/Lake Velen";

/** A few pictures of a summer, for a device that nobody has filled yet. */
export const lakePictures: Record<string, string> = Object.fromEntries(
  Object.entries(LIGHTS).map(([name, light], at) => [`${LAKE_FOLDER}/${name}`, draw(light, at)]),
);
