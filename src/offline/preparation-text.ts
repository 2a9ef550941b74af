/** The fields that the kinds of progress may have. */
interface ToldProgress {
  paused?: boolean;
  running?: boolean;
  complete?: boolean;
  error?: boolean;
  completed?: number;
  attachments?: number;
  spaceDeferred?: number;
}

/** Tells the user what a preparation is doing, or how it has ended. */
export function preparationText(progress: ToldProgress): string {
  // A count that is missing reads as 0, so no text can show "undefined", and a missing
  // spaceDeferred skips its branch below.
  const { completed = 0, attachments = 0, spaceDeferred = 0 } = progress;
  // The order of these checks decides when several flags are set: a preparation that is both
  // paused and running is told as paused.
  if (progress.paused) return "Подготовка приостановлена на время звонка или записи. Продолжим после завершения.";
  if (progress.running) return `Подготовка: сохранено переписок ${completed}, вложений ${attachments}…`;
  if (progress.complete)
    return `Подготовка завершена для доступных переписок и разделов. Сохранено вложений: ${attachments}.`;
  // Stands before the error check: with spaceDeferred 3 and error true, the user reads about the 3
  // postponed attachments and not about the connection.
  if (spaceDeferred > 0)
    return `Не все вложения сохранены: ${spaceDeferred} отложено из-за ограничения объёма или недоступной оценки места. Тексты и уже сохранённые файлы остаются доступны.`;
  if (progress.error)
    return "Подготовка прервана. Проверьте соединение и повторите. Сохранённое осталось на устройстве.";
  return "Подготовка неполная. Часть данных или вложений ещё не сохранена; повторите с интернетом.";
}
