/*
 * Draws a microphone stream as a moving waveform. Once the audio service is awake, the stream
 * feeds an analyser, and a loop that runs once per animation frame copies its newest samples and
 * strokes them as one line. The context, the canvas and the loop are each handed to `life` for
 * cleanup.
 */
import { elementOf, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { wakeSound } from "./wake-sound";

const width = 280;
const height = 32;
const samples = 256;

export interface VoiceLevelOptions {
  stream: MediaStream;
  /** Where the line is added. */
  box: HTMLElement;
  isPaused: () => boolean;
  life: Lifetime;
}

/** A line that moves with what the microphone hears; flat during a pause. */
export async function showVoiceLevel({ stream, box, isPaused, life }: VoiceLevelOptions): Promise<void> {
  await wakeSound();
  // The lifetime can end during the wait; then no context is opened.
  if (life.ended) return;
  const context = new AudioContext();
  life.own(() => void context.close());
  const analyser = new AnalyserNode(context, { fftSize: samples });
  context.createMediaStreamSource(stream).connect(analyser);
  const canvas = elementOf(
    html`<canvas width="${width}" height="${height}" role="img" aria-label="Уровень записываемого звука" hidden></canvas>`,
  ) as HTMLCanvasElement;
  const pen = canvas.getContext("2d");
  if (!pen) return;
  box.append(canvas);
  life.own(() => canvas.remove());

  const colours = getComputedStyle(canvas);
  const [heard, silent] = [colours.getPropertyValue("--good"), colours.getPropertyValue("--off")];
  const levels = new Uint8Array(samples);
  pen.lineWidth = 2;
  let frame = 0;
  const draw = () => {
    frame = requestAnimationFrame(draw);
    // The loop goes on while hidden, so the line appears as soon as the context runs.
    canvas.hidden = context.state !== "running";
    if (canvas.hidden) return;
    const isFlat = isPaused();
    analyser.getByteTimeDomainData(levels);
    pen.clearRect(0, 0, width, height);
    pen.strokeStyle = isFlat ? silent : heard;
    pen.beginPath();
    levels.forEach((level, index) => {
      // Silence is the byte 128, drawn at 128 / 255 * 32, about 16, the middle of the canvas.
      pen.lineTo((index / (samples - 1)) * width, isFlat ? height / 2 : (level / 255) * height);
    });
    pen.stroke();
  };
  draw();
  life.own(() => cancelAnimationFrame(frame));
}
