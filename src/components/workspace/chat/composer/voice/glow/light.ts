import { LOBE_SPAN, type VoiceGlowGeometry } from "./motion.ts";
import type { VoiceGlowPalette } from "./palette.ts";

const VERTICES = `
attribute vec2 place;
void main() { gl_Position = vec4(place, 0.0, 1.0); }`;

/** A thin line with a soft halo, in which lobes of light flow along. Sizes are in CSS pixels. */
const LIGHT = `
precision highp float;
uniform vec2 size;
uniform float scale, light, glow, height, width, lift, bend, warp, phase, time, lobeSpacing, verticalOffset, softness;
uniform float haloSpread, haloStrength, lineThickness, hueShift;
uniform vec3 bands;
uniform vec4 violet, indigo, blue, core;

void main() {
  vec2 at = gl_FragCoord.xy / scale;
  float x = at.x / size.x * 2.0 - 1.0;
  float ends = pow(clamp(1.0 - pow(abs(x) / width, 2.0), 0.0, 1.0), 1.5);

  float lobes = 0.0;
  float round = ${LOBE_SPAN.toFixed(1)} * lobeSpacing;
  for (int lobe = 0; lobe < ${LOBE_SPAN}; lobe++) {
    float middle = mod(phase + float(lobe) * lobeSpacing + round / 2.0, round) - round / 2.0;
    float band = lobe == 0 ? bands.x : lobe == 1 ? bands.y : lobe == 2 ? bands.z : bands.x;
    lobes += (0.25 + band) * exp(-pow((x - middle) / 0.32, 2.0));
  }
  float line = size.y / 2.0 + verticalOffset + warp * sin(x * 5.0 + time * 1.6) * ends + lift * 3.0 * (1.0 - x * x);
  float away = abs(at.y - line);
  float tall = height * haloSpread * 4.0 * (0.5 + bend * lobes);
  float thread = exp(-pow(away / lineThickness, 2.0) / softness);
  float halo = haloStrength * exp(-away / max(tall, 0.5)) * (0.35 + 0.65 * lobes);

  float turn = 0.5 + 0.5 * sin(x * 2.2 + phase * 2.0 + hueShift);
  vec3 colour = mix(mix(violet.rgb, indigo.rgb, turn), blue.rgb, clamp(0.35 + lobes * 0.5, 0.0, 1.0));
  colour = mix(colour, core.rgb, thread * lobes * (light > 0.5 ? 0.15 : 0.45));
  float edge = smoothstep(0.0, 20.0, at.y) * smoothstep(0.0, 20.0, size.y - at.y);
  float alpha = clamp((thread * 0.9 + halo) * ends * glow, 0.0, 1.0) * edge;
  gl_FragColor = vec4(colour * alpha, alpha);
}`;

function compiled(gl: WebGLRenderingContext): WebGLProgram | undefined {
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, VERTICES],
    [gl.FRAGMENT_SHADER, LIGHT],
  ] as const) {
    const shader = gl.createShader(kind);
    if (!shader) return undefined;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  return gl.getProgramParameter(program, gl.LINK_STATUS) ? program : undefined;
}

/** Undefined where nothing can be drawn by the graphics card. */
export function createLight(canvas: HTMLCanvasElement) {
  const gl = canvas.getContext("webgl", { premultipliedAlpha: true, antialias: false });
  const program = gl && compiled(gl);
  if (!gl || !program) return undefined;
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  const place = gl.getAttribLocation(program, "place");
  gl.enableVertexAttribArray(place);
  gl.vertexAttribPointer(place, 2, gl.FLOAT, false, 0, 0);

  const set = (name: string, value: number | readonly number[]) => {
    const where = gl.getUniformLocation(program, name);
    const values = [value].flat();
    if (values.length === 1) gl.uniform1fv(where, values);
    else if (values.length === 2) gl.uniform2fv(where, values);
    else if (values.length === 3) gl.uniform3fv(where, values);
    else gl.uniform4fv(where, values);
  };
  return {
    draw(geometry: VoiceGlowGeometry, palette: VoiceGlowPalette): void {
      const { clientWidth, clientHeight } = canvas;
      const scale = devicePixelRatio;
      const [width, height] = [Math.round(clientWidth * scale), Math.round(clientHeight * scale)];
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      gl.viewport(0, 0, width, height);
      for (const [name, value] of Object.entries({ ...geometry, ...palette })) set(name, value);
      set("size", [clientWidth, clientHeight]);
      set("scale", scale);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    },
    end: () => gl.getExtension("WEBGL_lose_context")?.loseContext(),
  };
}
