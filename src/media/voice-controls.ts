import { reportFault, unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { MediaLimits } from "./media-policy";
import { showVoiceLevel } from "./voice-level";

export interface VoiceControlsOptions {
  status: HTMLElement;
  stream: MediaStream;
  recorder: MediaRecorder;
  /** They are there as long as it lasts. */
  life: Lifetime;
  notify: (text: string) => void;
  /** By the hand, or because no more fits in. */
  onFinish: () => void;
  onDrop: () => void;
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;

/** What stands in the place of the message field while a voice message is recorded: its length, its sound, its buttons. */
export function showVoiceControls(options: VoiceControlsOptions): void {
  const { status, stream, recorder, life, notify, onFinish, onDrop } = options;
  fill(
    status,
    html`<span role="timer" data-voice-time></span><button type="button" data-voice-pause>Пауза</button><button type="button" data-voice-stop>Готово</button><button class="icon-only" type="button" data-voice-cancel data-icon="trash" aria-label="Удалить текущую запись">Отменить</button>`,
  );
  const part = (name: string) => status.querySelector(`[data-voice-${name}]`) as HTMLButtonElement;
  const [time, pause] = [part("time"), part("pause")];
  const isPaused = () => recorder.state === "paused";
  let seconds = 0;

  function show(): void {
    time.textContent = `${isPaused() ? "Пауза" : "Запись"} ${clock(seconds)}`;
    pause.textContent = isPaused() ? "Возобновить" : "Пауза";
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
    show();
  };
  part("stop").onclick = onFinish;
  part("cancel").onclick = onDrop;
  const timer = setInterval(() => {
    if (recorder.state === "recording") seconds += 1;
    show();
    if (seconds >= MediaLimits.voiceSeconds) onFinish();
  }, 1000);
  life.own(() => clearInterval(timer));
  show();
  // without the line one can record as well
  showVoiceLevel({ stream, box: status, isPaused, life }).catch(unheard);
}
