// Records an operating cost once. After a lost reply the fields are locked, and the button sends the same cost again.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { operationId, operationSlot, sendOnce } from '../../kit/one-time.ts';
import { beijingDay } from '../../kit/times.ts';
import { nothingBooked } from '../balances/credit-dialog.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, StatusLine, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';

/**
 * The record that is both kept in the journal and sent as the request body. `id` stays the same
 * through all attempts, which lets a repeat be recognised as the same cost.
 */
interface NewCost {
  id: string;
  amount: number;
  date: string;
  note: string;
}

/**
 * Shared with the rate field of the business tab. The smallest value equals the step, so the
 * browser accepts multiples of one millionth up to a million.
 */
export const AMOUNT_INPUT = {
  class: 'input',
  type: 'number',
  min: '0.000001',
  max: '1000000',
  step: '0.000001',
  required: true,
} as const;

/**
 * The journal, the form state and the button state are created once per call and live outside the
 * returned component, so they outlast its redraws. `saved` runs after a cost has been booked.
 */
export function createCostForm(admin: AdminConsole, saved: () => Promise<void>): () => VNode {
  const journal = operationSlot<NewCost>(`cost:${admin.username}`, { lasts: 'page', idOf: cost => cost.id });
  const kept = journal.read();
  // A cost that is still unconfirmed is put back into the fields, so that they show what the
  // button will send. Otherwise the amount and note start empty and the date is today in Beijing.
  const form = { amount: String(kept?.amount ?? ''), date: kept?.date ?? beijingDay(), note: kept?.note ?? '' };
  const button = { busy: false };

  async function save(): Promise<void> {
    // A recorded cost wins over the form and keeps its id. Making a new id here would turn a retry
    // into a second cost.
    const cost = journal.read() ?? { id: operationId(), amount: Number(form.amount), date: form.date, note: form.note };
    const send = (json: NewCost) => request('/api/admin/costs', { method: 'POST', json });
    await sendOnce(cost, { journal, send, settles: nothingBooked });
    // Reached only if sending didn't throw. The date stays, which helps when several costs of one
    // day are entered. Clearing comes before `saved`, so a failed reload can't leave a booked cost
    // in the fields.
    Object.assign(form, { amount: '', note: '' });
    await saved();
  }

  return () => {
    // Read from the journal on each draw, so the lock on the fields follows the record itself and
    // needs no flag of its own.
    const isUnconfirmed = journal.read() !== null;
    const { busy } = button;
    return (
      <form class="admin-group card" id="costForm" onSubmit={submitting(() => admin.runButton(button, save))}>
        <h2>追加成本</h2>
        <div class="form-row">
          <Field label="金额（元）">
            <input {...AMOUNT_INPUT} id="costAmount" disabled={isUnconfirmed || busy} {...bind(admin, form, 'amount')} />
          </Field>
          <Field label="日期">
            <input
              class="input"
              id="costDate"
              type="date"
              required
              disabled={isUnconfirmed || busy}
              {...bind(admin, form, 'date')}
            />
          </Field>
          <Field label="备注">
            <input
              class="input"
              id="costNote"
              maxLength={500}
              required
              disabled={isUnconfirmed || busy}
              {...bind(admin, form, 'note')}
            />
          </Field>
          <Button type="submit" busy={busy}>
            保存本次成本
          </Button>
        </div>
        <StatusLine
          message={isUnconfirmed && !busy ? { text: '保存结果待确认，请再次点击“保存本次成本”核对；不会重复登记。' } : null}
        />
      </form>
    );
  };
}
