import { reportFault, unheard } from "../kit/faults";
import { elementOf, fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { MediaLimits } from "./media-policy";
import { wakeSound } from "./wake-sound";

const width = 280;
const height = 32;
const samples = 256;

interface VoiceLevelOptions {
  stream: MediaStream;
  /** The element to which the line is added. */
  box: HTMLElement;
  isPaused: () => boolean;
  life: Lifetime;
}

/** Draws a line that moves with the sound of the microphone, and is flat during a pause. */
async function showVoiceLevel({ stream, box, isPaused, life }: VoiceLevelOptions): Promise<void> {
  await wakeSound();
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
  const drawLevel = () => {
    frame = requestAnimationFrame(drawLevel);
    canvas.hidden = context.state !== "running";
    if (canvas.hidden) return;
    const isFlat = isPaused();
    analyser.getByteTimeDomainData(levels);
    pen.clearRect(0, 0, width, height);
    pen.strokeStyle = isFlat ? silent : heard;
    pen.beginPath();
    levels.forEach((level, index) => {
      pen.lineTo((index / (samples - 1)) * width, isFlat ? height / 2 : (level / 255) * height);
    });
    pen.stroke();
  };
  drawLevel();
  life.own(() => cancelAnimationFrame(frame));
}

export interface VoiceControlsOptions {
  status: HTMLElement;
  stream: MediaStream;
  recorder: MediaRecorder;
  /** Ends with the recording, and removes the controls. */
  life: Lifetime;
  notify: (text: string) => void;
  /** Called when the user ends the recording or it has reached its size limit. */
  onFinish: () => void;
  onDrop: () => void;
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;

/** Replaces the message field during a recording: shows its duration, its sound and the buttons. */
export function showVoiceControls(options: VoiceControlsOptions): void {
  const { status, stream, recorder, life, notify, onFinish, onDrop } = options;
  fill(
    status,
    html`<span role="timer" data-voice-time></span><button type="button" data-voice-pause>Пауза</button><button type="button" data-voice-stop>Готово</button><button class="icon-only" type="button" data-voice-cancel data-icon="trash" aria-label="Отменить: удалить текущую запись">Отменить</button>`,
  );
  const part = (name: string) => status.querySelector(`[data-voice-${name}]`) as HTMLButtonElement;
  const [time, pause] = [part("time"), part("pause")];
  const isPaused = () => recorder.state === "paused";
  let seconds = 0;

  function showState(): void {
    time.textContent = `${isPaused() ? "Пауза" : "Запись"} ${clock(seconds)}`;
    const next = isPaused() ? "Возобновить" : "Пауза";
    // written each second, it would be read aloud each second
    if (pause.textContent !== next) pause.textContent = next;
  }

  pause.onclick = () => {
    try {
      if (isPaused()) recorder.resume();
      else {
        recorder.pause();
        recorder.requestData();
      }
    } catch (error) {
      reportFault(error);
      notify("Не удалось изменить состояние записи. Нажмите «Готово», чтобы сохранить её.");
    }
    showState();
  };
  part("stop").onclick = onFinish;
  part("cancel").onclick = onDrop;
  const timer = setInterval(() => {
    if (recorder.state === "recording") seconds += 1;
    showState();
    if (seconds >= MediaLimits.voiceSeconds) onFinish();
  }, 1000);
  life.own(() => clearInterval(timer));
  showState();
  // the recording also works without the moving line
  showVoiceLevel({ stream, box: status, isPaused, life }).catch(unheard);
}
