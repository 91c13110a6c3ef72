/** Where the pictures were taken; the first one is home. */
export const PLACES = [
  { country: "Germany", province: "Hamburg", city: "Hamburg", lat: 53.5511, lon: 9.9937 },
  { country: "Germany", province: "Bavaria", city: "Munich", lat: 48.1374, lon: 11.5755 },
  { country: "Switzerland", province: "Valais", city: "Zermatt", lat: 46.0207, lon: 7.7491 },
  { country: "Italy", province: "Liguria", city: "Camogli", lat: 44.3506, lon: 9.1553 },
  { country: "Portugal", province: "Lisbon", city: "Lisbon", lat: 38.7223, lon: -9.1393 },
  { country: "Norway", province: "Nordland", city: "Reine", lat: 67.9324, lon: 13.0888 },
  { country: "Iceland", province: "Capital Region", city: "Reykjavik", lat: 64.1466, lon: -21.9426 },
  { country: "Japan", province: "Kyoto", city: "Kyoto", lat: 35.0116, lon: 135.7681 },
  { country: "China", province: "Shanghai", city: "Shanghai", lat: 31.2304, lon: 121.4737 },
  { country: "China", province: "Yunnan", city: "Dali", lat: 25.6065, lon: 100.2676 },
  { country: "New Zealand", province: "Otago", city: "Queenstown", lat: -45.0312, lon: 168.6626 },
  { country: "Chile", province: "Magallanes", city: "Puerto Natales", lat: -51.7236, lon: -72.4875 },
] as const;

/** Maps mark these corners, and one picture was taken exactly there: so one sees whether a map is drawn in its place. */
export const CORNERS = [
  { country: "China", province: "Shanghai", city: "Shanghai", lat: 31.1774276, lon: 121.5272106 },
  { country: "France", province: "Île-de-France", city: "Paris", lat: 48.8584, lon: 2.2945 },
] as const;
