// The administrators' API paths for accounts, money and tasks.
import type { Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { adminAccountRoutes } from './accounts.ts';
import { adminBalanceRoutes } from './balances.ts';
import { adminFinanceRoutes } from './finance.ts';
import { adminPriceRoutes } from './prices.ts';
import { adminRewardRoutes } from './rewards.ts';
import { adminTaskRoutes } from './tasks.ts';

/**
 * Joins the route lists of six administration modules into one by calling each factory with the
 * same `cloud`. The list keeps the order of `FAMILIES`, and within a family the order its factory
 * returns.
 */
const FAMILIES = [
  adminAccountRoutes,
  adminBalanceRoutes,
  adminPriceRoutes,
  adminTaskRoutes,
  adminFinanceRoutes,
  adminRewardRoutes,
];

export const adminOperationRoutes = (cloud: Cloud): Route[] => FAMILIES.flatMap(family => family(cloud));
