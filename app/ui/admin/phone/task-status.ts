// The short labels for a task's state on the administrators' page for phones.
const STATES = [
  { label: '排队中', badge: 'waiting', words: 'queued pending queue waiting wait' },
  { label: '生成中', badge: 'processing', words: 'processing running in_progress generating submitted created submitting' },
  { label: '已完成', badge: 'ok', words: 'succeeded success completed complete done' },
  { label: '失败', badge: 'fail', words: 'failed error failure submit_failed' },
  { label: '已取消', badge: 'waiting', words: 'cancelled canceled aborted' },
] as const;

export function taskStatus(value = ''): { label: string; badge: (typeof STATES)[number]['badge'] } {
  // Each run of spaces or hyphens becomes one underscore, so "In-Progress" is looked up as
  // "in_progress". The word lists must stay lower case for this to match.
  const word = value.toLowerCase().replace(/[\s-]+/g, '_');
  // Whole words are compared, so "fail" matches nothing although "failed" does.
  return STATES.find(state => state.words.split(' ').includes(word)) ?? { label: value || '未知状态', badge: 'waiting' };
}
