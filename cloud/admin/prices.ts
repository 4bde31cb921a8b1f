// Prices that the administration sets for one account. The prices of a studio also apply to its employees.
import { billingUnit } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import { type Call, isJson, type Json, Refusal, type Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { priceKey } from '../video/catalog.ts';
import { accountNamed, amountIn, invalid } from './common.ts';

/**
 * Lets super administrators read and replace the prices stored on one account. Both paths resolve
 * the account first and build the list of price keys on sale from the video catalog and the image
 * offer. A save accepts only those keys, replaces them as a whole and raises the account's price
 * revision by one, so a page that still holds an older revision is refused.
 */
function priceRows(cloud: Cloud) {
  const videos = cloud.catalog.list().flatMap(model =>
    model.resolutions.flatMap(tier =>
      [false, true].map(api => ({
        key: priceKey(model.id, tier.resolution, api),
        name: model.name,
        kind: 'video',
        label: tier.label,
        channel: api ? 'api' : 'client',
        defaultPrice: cloud.catalog.price(undefined, model, tier, api),
        unit: `余额/${billingUnit(model.billingMode).word}`,
      })),
    ),
  );
  const offer = cloud.images.offer();
  const images = Object.entries(offer.tiers).map(([resolution, tier]) => ({
    key: priceKey('image', resolution),
    name: offer.model,
    kind: 'image',
    label: tier.label,
    channel: 'client',
    defaultPrice: tier.price,
    unit: '余额/张',
  }));
  return [...videos, ...images];
}

export const adminPriceRoutes = (cloud: Cloud): Route[] => {
  // An account without saved prices counts as an empty table at revision 0, so its first save has
  // to send 0.
  const pricesOf = (account: Account) => ({ prices: account.prices ?? {}, revision: account.pricesRevision ?? 0 });

  function target(call: Call): Account {
    const account = accountNamed(cloud, call.params.user);
    if (account.role === 'admin' || account.studio) throw invalid('只能为客户账号或工作室调价');
    return account;
  }

  function read(call: Call): Json {
    const account = target(call);
    return { target: { name: account.loginName, role: account.role }, catalog: priceRows(cloud), ...pricesOf(account) };
  }

  function save(call: Call): Json {
    const account = target(call);
    const before = pricesOf(account);
    // The comparison is strict: a missing revision or the text "3" is refused like an outdated
    // one.
    if (call.body.revision !== before.revision)
      throw new Refusal(409, '调价已在别处修改，请重新打开后再保存', { code: 'revision_conflict' });
    if (!isJson(call.body.prices)) throw invalid('调价内容无效');
    const onSale = new Set(priceRows(cloud).map(row => row.key));
    // Starts from stored prices whose keys are no longer on sale, so a save doesn't erase them.
    // Keys on sale are left out here, which means that one the request omits loses its stored
    // price.
    const prices = Object.fromEntries(Object.entries(before.prices).filter(([key]) => !onSale.has(key)));
    for (const [key, price] of Object.entries(call.body.prices)) {
      // One unknown key rejects the whole save. Nothing has been written yet, because the patch
      // comes last.
      if (!onSale.has(key)) throw invalid('模型列表已变化，请重新打开后再保存');
      prices[key] = amountIn(price);
    }
    return pricesOf(cloud.accounts.accounts.patch(account.username, { prices, pricesRevision: before.revision + 1 }));
  }

  return [
    { method: 'GET', path: '/api/admin/users/{user}/pricing', access: 'super', answer: read },
    { method: 'PUT', path: '/api/admin/users/{user}/pricing', access: 'super', answer: save },
  ];
};
